/*
 * Draws the quick entries as icon buttons, with a menu for those that don't fit. Each render
 * gathers the task overview, cloud workspaces, read marks and shortcuts for one account revision,
 * and has them selected and divided by the functions of `select-quick-entries.ts`. Clicks go to a
 * single `QuickEntryOpener`, whose state comes back as the disabled look of the buttons and as an
 * error message.
 */
import {
  SessionPinMenu,
  SessionStatusIcon,
  sendBrowserTaskControl,
  useCloudReadMarkRecords,
  useOwnedStore,
  useSessionShortcuts,
  useStore,
  useTaskStatus,
  useTaskStatusFreshness,
  windowNavigation,
} from '../../base/index.ts'
import { readCloudComputers } from '../../remote/index.ts'
import { Button, FloatingMenu, Icon, IconButton, Tooltip, TooltipContent, TooltipTrigger } from '../../ui/index.ts'
import { QuickEntryOpener } from './quick-entry-opener.ts'
import { isPinned, pickQuickEntries, type QuickSessionEntry, selectQuickEntries } from './select-quick-entries.ts'
import './quick-entries.css'

/**
 * Shared by `EntryButton` and `EntryItem`, so that an entry behaves the same whether it has a
 * place of its own or stands in the menu.
 */
interface EntryProps {
  revision: number
  entry: QuickSessionEntry
  disabled: boolean
  onOpen: () => void
}

/** For the collapsed rail, which is made anew for each account. */
export function SessionQuickEntries({ accountRevision: revision }: { accountRevision: number }) {
  const overview = useTaskStatus(revision)
  const { stale } = useTaskStatusFreshness(revision)
  const shortcutsStore = useSessionShortcuts(revision)
  const shortcuts = useStore(shortcutsStore)
  // One opener serves the whole list. While it opens one session, the other entries are disabled
  // as well.
  const opener = useOwnedStore(
    () => new QuickEntryOpener({ navigation: windowNavigation, sendControl: sendBrowserTaskControl }),
  )
  const { opening, error: openingError } = useStore(opener)
  const workspaces = useStore(readCloudComputers(revision), state => state.workspaces)
  // `useCloudReadMarkRecords` is a hook, so this line has to run on every render and must stay
  // above the early return.
  const cloud = { workspaces, marks: useCloudReadMarkRecords(revision) }
  // The time is read while rendering. An outcome that passes the age of a day therefore disappears
  // at the next render, not at that very moment.
  const entries = selectQuickEntries({ overview, stale, cloud, shortcuts: shortcuts.value, now: Date.now() })
  const { shown, remaining } = pickQuickEntries(entries)
  // A failure to open hides one of the shortcuts, as there is room for a single message.
  const error = openingError || shortcuts.error
  // With an error the field is drawn even without entries, or the message would have nowhere to
  // appear. The return stands after the last hook because React needs the same hooks in each
  // render.
  if (entries.length === 0 && !error) return null

  const propsOf = (entry: QuickSessionEntry): EntryProps => ({
    revision,
    entry,
    disabled: opening,
    // The identity comes from the same overview as the entries, so the task is opened under the
    // identity that was current when the entry was drawn.
    onOpen: () => opener.open(entry, overview.identity),
  })

  return (
    <fieldset className="vrd-quick-entries" aria-label="会话状态快捷入口">
      {shown.map(entry => (
        <EntryButton key={entry.key} {...propsOf(entry)} />
      ))}
      {remaining.length > 0 && (
        <FloatingMenu
          label={`查看其余 ${remaining.length} 个会话状态`}
          trigger={<span title={`其余 ${remaining.length} 个会话状态`}>{remaining.length}</span>}
        >
          <p className="vrd-menu-label">其余会话状态</p>
          {remaining.map(entry => (
            <EntryItem key={entry.key} {...propsOf(entry)} />
          ))}
        </FloatingMenu>
      )}
      {error && (
        <IconButton label={error} onClick={() => shortcutsStore.retry()}>
          <Icon name="CircleAlert" tone="danger" />
        </IconButton>
      )}
      <span role="status" className="vrd-visually-hidden">
        {error}
      </span>
    </fieldset>
  )
}

/**
 * For example `project · location · label`, with the title left to the caller.
 */
const detailsOf = ({ projectName, location, label }: QuickSessionEntry) => [projectName, location, label].join(' · ')

function EntryButton({ revision, entry, disabled, onOpen }: EntryProps) {
  // The button holds nothing but icons, so its name for screen readers has to carry the title,
  // location and status in words.
  const name = `打开会话：${[entry.title, entry.location, entry.label].join(' · ')}`
  // The entry doubles as the pin of the menu. Opening from that menu runs the same `onOpen` as the
  // click.
  return (
    <SessionPinMenu revision={revision} pin={entry} onOpen={onOpen}>
      <Tooltip>
        <TooltipTrigger
          delay={250}
          render={<Button variant="ghost" size="icon" aria-label={name} disabled={disabled} onClick={onOpen} />}
        >
          <SessionStatusIcon session={entry.entry} />
          {isPinned(entry) && <Icon name="Pin" size={10} className="vrd-quick-entry-pin" />}
        </TooltipTrigger>
        <TooltipContent side="right">
          <b>{isPinned(entry) ? `${entry.title} · 已固定` : entry.title}</b>
          <p>{detailsOf(entry)}</p>
        </TooltipContent>
      </Tooltip>
    </SessionPinMenu>
  )
}

/**
 * The menu has room for text, so title and details are written out here and need neither a tooltip
 * nor an `aria-label`.
 */
function EntryItem({ revision, entry, disabled, onOpen }: EntryProps) {
  return (
    <SessionPinMenu revision={revision} pin={entry} onOpen={onOpen}>
      <button type="button" className="vrd-menu-item" disabled={disabled} onClick={onOpen}>
        <SessionStatusIcon session={entry.entry} />
        <span>
          {entry.title}
          <small>{detailsOf(entry)}</small>
        </span>
        {isPinned(entry) && <Icon name="Pin" size={14} />}
      </button>
    </SessionPinMenu>
  )
}
