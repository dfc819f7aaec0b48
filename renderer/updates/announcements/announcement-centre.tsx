/*
 * Decides which announcements are on screen and turns what the user does with them into receipts
 * for `onEvent`. A blocking policy replaces everything with the required update dialog. Otherwise
 * the items left after deferral and local dismissals are split into banners, an inbox and at most
 * one modal. Banners and the modal are reported as seen when they are shown, those in the inbox
 * when it is opened.
 */
import { useEffect, useRef, useState } from 'react'
import { announcementLinkHosts } from '../../../common/build.ts'
import {
  type Announcement,
  type AnnouncementReceipt,
  announcementKey,
  type NoticeState,
  type UpdateState,
} from '../../../common/updates/index.ts'
import { askDesktop } from '../../base/index.ts'
import { findOpenableLink, listed } from './announcement-rules.ts'
import {
  type AnnouncementActions,
  AnnouncementBanner,
  AnnouncementDialog,
  AnnouncementInbox,
} from './announcement-views.tsx'
import { RequiredUpdateDialog } from './required-update-dialog.tsx'
import './announcements.css'

interface AnnouncementCentreProps {
  state: NoticeState
  update: UpdateState
  /** Announcements wait; a required update doesn't. */
  deferred: boolean
  onRefresh(): Promise<void>
  onEvent(receipt: AnnouncementReceipt): void
}

/** What it remembers belongs to one account, so its owner gives it a key. */
export function AnnouncementCentre({ state, update, deferred, onRefresh, onEvent }: AnnouncementCentreProps) {
  // Hides an item at once, without waiting for `state.items` to come back with the new receipt.
  const [dismissedKeys, setDismissedKeys] = useState<string[]>([])
  const isBlocked = state.policy.state === 'blocked'
  // While this is false no new modal is chosen and no banner or modal is reported as seen, though
  // banners still show when offline.
  const isLive = !deferred && !isBlocked && !state.offline
  const visible = deferred ? [] : state.items.filter(item => !dismissedKeys.includes(announcementKey(item)))
  const banners = listed(visible, 'banner')
  const inbox = listed(visible, 'inbox_only')
  // Phase `ready` is needed only to choose a modal; one already held stays through a later
  // refresh.
  const modal = useModal(visible, isLive && state.phase === 'ready')

  const actions: AnnouncementActions = {
    see: item => report(item, 'seen'),
    dismiss(item) {
      setDismissedKeys(keys => [...keys, announcementKey(item)])
      report(item, 'dismissed')
    },
    follow(item) {
      // The click is reported even if the link then turns out not to be openable.
      report(item, 'cta_clicked')
      const link = findOpenableLink(item.cta, announcementLinkHosts)
      if (link) void askDesktop(() => window.desktop.openExternalLink(link))
    },
  }
  function report({ id, revision }: Announcement, eventType: AnnouncementReceipt['eventType']) {
    onEvent({ announcementId: id, revision, eventType })
  }
  // Must stay above the early return below, since React needs the same hooks in each render.
  useSeenOnce(isLive ? banners.concat(modal ?? []) : [], actions.see)

  if (isBlocked) return <RequiredUpdateDialog policy={state.policy} update={update} onRefresh={onRefresh} />
  return (
    <>
      {banners.length + inbox.length > 0 && (
        <section className="vrd-announcements" aria-label="公告" lang="zh-CN">
          {banners.map(item => (
            <AnnouncementBanner key={announcementKey(item)} item={item} actions={actions} />
          ))}
          {inbox.length > 0 && <AnnouncementInbox items={inbox} actions={actions} />}
        </section>
      )}
      {modal && <AnnouncementDialog key={announcementKey(modal)} item={modal} actions={actions} />}
    </>
  )
}

/** Only an unseen one is chosen, but it stays when showing it has made it seen. */
function useModal(visible: Announcement[], mayChoose: boolean): Announcement | undefined {
  const [heldKey, setHeldKey] = useState<string>()
  const held = visible.find(item => announcementKey(item) === heldKey)
  if (held && held.receipt_state !== 'dismissed' && held.receipt_state !== 'acknowledged') return held
  const next = mayChoose && visible.find(item => item.presentation === 'modal_once' && item.receipt_state === 'unseen')
  // Setting state during render makes React render again at once, and that pass finds the item by
  // its key and returns it. The key outlives a deferral, so a modal hidden by it comes back
  // afterwards.
  if (next) setHeldKey(announcementKey(next))
  return undefined
}

function useSeenOnce(shown: Announcement[], see: (item: Announcement) => void): void {
  const reportedKeys = useRef(new Set<string>())
  // Has no dependency list and so runs after each render; the set of keys is what keeps an item
  // from being reported twice while its receipt still says `unseen`.
  useEffect(() => {
    for (const item of shown) {
      if (item.receipt_state !== 'unseen' || reportedKeys.current.has(announcementKey(item))) continue
      reportedKeys.current.add(announcementKey(item))
      see(item)
    }
  })
}
