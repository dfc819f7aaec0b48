/*
 * Draws announcements in three forms: a banner, a collapsible inbox and a modal dialog. None of
 * them keeps state about an item; each hands the whole item to the shared `actions`, and it goes
 * away when the owner stops passing it. The text and the link button are shared helpers, so that
 * they follow the same rules wherever they appear.
 */
import { useRef } from 'react'
import { type Announcement, announcementKey } from '../../../common/updates/index.ts'
import {
  Button,
  type ButtonProps,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Icon,
  Notice,
  NoticeFooter,
} from '../../ui/index.ts'

/**
 * One set of callbacks serves all items, so each callback is told which item it is about.
 */
export type AnnouncementActions = Record<'see' | 'dismiss' | 'follow', (item: Announcement) => void>

interface ItemProps {
  item: Announcement
  actions: AnnouncementActions
}

export function AnnouncementBanner({ item, actions }: ItemProps) {
  return (
    <Notice flush>
      <p>
        <strong dir="auto">{item.title}</strong> {item.summary}
      </p>
      <NoticeFooter>
        <CallToAction item={item} actions={actions} size="sm" />
        <Button size="sm" variant="ghost" aria-label={`关闭${item.title}`} onClick={() => actions.dismiss(item)}>
          关闭
        </Button>
      </NoticeFooter>
    </Notice>
  )
}

export function AnnouncementInbox({ items, actions }: { items: Announcement[]; actions: AnnouncementActions }) {
  // Items already seen are skipped, so opening the inbox reports just the new ones.
  function seeAll() {
    for (const item of items) if (item.receipt_state === 'unseen') actions.see(item)
  }

  // The toggle event comes on closing too, hence the look at `open`.
  return (
    <details onToggle={event => event.currentTarget.open && seeAll()}>
      <summary>
        <Icon name="ChevronRight" />
        {`公告中心 · ${items.length} 条公告`}
      </summary>
      {items.map(item => (
        <article key={announcementKey(item)}>
          <h2>{item.title}</h2>
          {item.summary && <small>{item.summary}</small>}
          <Content item={item} />
          <footer>
            <CallToAction item={item} actions={actions} size="sm" />
            <Button size="sm" onClick={() => actions.dismiss(item)}>
              标记已读
            </Button>
          </footer>
        </article>
      ))}
    </details>
  )
}

export function AnnouncementDialog({ item, actions }: ItemProps) {
  const panel = useRef<HTMLDivElement>(null)
  // Serves the button and the dialog's own wish to close, such as on Escape. `open` is fixed, so
  // the dialog goes only once the owner has dropped the item. Following the link doesn't dismiss
  // it.
  const dismiss = () => actions.dismiss(item)
  return (
    <Dialog open onOpenChange={dismiss}>
      <DialogContent
        ref={panel}
        tabIndex={-1}
        showCloseButton={false}
        closesOnBackdrop={false}
        className="vrd-announcement-dialog"
        lang="zh-CN"
        // It comes while the user types, and the next space would press a button that has the focus.
        onOpenAutoFocus={() => panel.current?.focus()}
      >
        <DialogHeader>
          <small>Virelo 公告</small>
          <DialogTitle>{item.title}</DialogTitle>
          {item.summary && <DialogDescription>{item.summary}</DialogDescription>}
        </DialogHeader>
        <Content item={item} />
        <DialogFooter>
          <Button onClick={dismiss}>知道了</Button>
          <CallToAction item={item} actions={actions} variant="primary" />
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** As plain text: an announcement can load no picture and hide no link. */
function Content({ item }: { item: Announcement }) {
  // Missing or empty content leaves no empty paragraph behind.
  return item.content_markdown && <p className="vrd-announcement-text">{item.content_markdown}</p>
}

function CallToAction({ item, actions, ...look }: ItemProps & Pick<ButtonProps, 'size' | 'variant'>) {
  // An announcement without a link gets no button at all, whereas a link without a label gets the
  // general wording below.
  if (!item.cta.value) return null
  return (
    <Button {...look} onClick={() => actions.follow(item)}>
      {item.cta.label || '查看详情'}
    </Button>
  )
}
