/*
 * Draws the app tabs and turns clicks, keys, drags and the context menu into calls on
 * AppTabsStore. All shared state lives in that store; the strip itself only counts focus requests.
 * For a focus move the store sets its target and emits a notice, the strip draws again, and a
 * layout effect then focuses the tab, which is in the page by that time. Only the focus target and
 * its close button can be reached with the Tab key.
 */
import { LayoutGrid } from 'lucide-react'
import { type DragEvent, type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useReducer } from 'react'
import { PointMenu, PointMenuItem, useStore, useWheelToHorizontalScroll } from '../../base/index.ts'
import { CloseButton, Icon, type IconSource, openMenuByKey } from '../../ui/index.ts'
import type { AppDefinition, AppId, AppTabId } from './app-catalog.ts'
import type { AppTabsStore } from './app-tabs-store.ts'
import { elementIds } from './element-ids.ts'
import { tabForKey } from './tab-rules.ts'

/**
 * A type of its own lets a tab recognise this drag while it hovers, when the browser shows the
 * types but not yet the data.
 */
const dragType = 'application/x-vrd-app-tab'
const dragDataOf = (appId: AppId) => `app:${appId}`

interface StripProps {
  store: AppTabsStore
  idPrefix: string
}

export function AppTabStrip({ visible, ...strip }: StripProps & { visible: boolean }) {
  const { store, idPrefix } = strip
  const { tabs, focusTarget } = useStore(store)
  // A count and not the target, so that asking again for the tab that is the target already still
  // runs the effect below.
  const [focusRequests, requestFocus] = useReducer(count => count + 1, 0)
  useEffect(() => store.notices.on('focus', requestFocus), [store])

  useLayoutEffect(() => {
    // Zero means that nobody has asked yet, so the first drawing doesn't take the focus from
    // elsewhere.
    if (focusRequests > 0) findTab(idPrefix, store.state.focusTarget)?.focus({ preventScroll: true })
  }, [store, idPrefix, focusRequests])

  useLayoutEffect(() => {
    // Navigation isn't among the tabs, so it causes no scrolling. A strip that was hidden catches
    // up when it becomes visible.
    const isShown = visible && tabs.some(id => id === focusTarget)
    if (isShown) findTab(idPrefix, focusTarget)?.parentElement?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [idPrefix, focusTarget, tabs, visible])

  const order: AppTabId[] = ['navigation', ...tabs]
  return (
    <div className="vrd-file-tabs-bar">
      {/* A tab list may hold nothing but tabs, and each of these has its close button beside it. */}
      <div role="tablist" aria-label="应用标签" aria-owns={order.map(id => elementIds(idPrefix, id).tab).join(' ')} />
      <div ref={useWheelToHorizontalScroll<HTMLDivElement>()} className="vrd-file-tabs vrd-app-tabs">
        <div>
          <TabButton {...strip} id="navigation" icon={LayoutGrid} title="导航" />
        </div>
        {tabs.map(id => store.findApp(id)).map(app => app && <AppTab key={app.appId} {...strip} app={app} />)}
      </div>
      <TabMenu {...strip} />
    </div>
  )
}

function TabButton({
  store,
  idPrefix,
  id,
  icon,
  title,
}: StripProps & { id: AppTabId; icon: IconSource; title: string }) {
  const { tabs, active, focusTarget } = useStore(store)
  const ids = elementIds(idPrefix, id)

  function moveFocus(event: KeyboardEvent) {
    // Moves the focus without activating the tab. A key that tabForKey has no answer for keeps its
    // usual effect.
    const next = tabForKey(tabs, id, event.key)
    if (!next) return
    event.preventDefault()
    store.focus(next)
  }

  return (
    <button
      type="button"
      role="tab"
      id={ids.tab}
      title={title}
      tabIndex={id === focusTarget ? 0 : -1}
      aria-controls={ids.panel}
      aria-selected={id === active}
      onClick={() => store.activate(id)}
      onKeyDown={moveFocus}
    >
      <Icon name={icon} size={14} />
      <span className="vrd-file-tab-name">{title}</span>
    </button>
  )
}

function AppTab({ app: { appId, icon, title }, ...strip }: StripProps & { app: AppDefinition }) {
  const { store } = strip
  const isFocusTarget = useStore(store, state => state.focusTarget === appId)

  function startDrag({ dataTransfer }: DragEvent) {
    dataTransfer.setData(dragType, dragDataOf(appId))
    dataTransfer.effectAllowed = 'move'
    store.setMenu(null)
  }

  function drop(event: DragEvent) {
    // The data is matched against the open tabs, so a drop of something else, or of a tab that was
    // closed meanwhile, is left alone.
    const moved = store.state.tabs.find(id => dragDataOf(id) === event.dataTransfer.getData(dragType))
    if (!moved) return
    event.preventDefault()
    const { left, width } = event.currentTarget.getBoundingClientRect()
    // The half of the tab under the pointer decides the side. With left 100 and width 80 the
    // middle is 140, so a drop at 150 goes after this tab and one at 140 before it.
    store.move(moved, appId, event.clientX > left + width / 2 ? 'after' : 'before')
  }

  function openMenu(event: MouseEvent) {
    event.preventDefault()
    // A right click opens the menu at the pointer. Any other way of asking for it hangs the menu
    // from the tab's lower left corner.
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    store.setMenu({
      id: appId,
      ...(event.button === 2 ? { x: event.clientX, y: event.clientY } : { x: left, y: bottom }),
    })
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears what its two buttons get.
    <div
      draggable
      onDragStart={startDrag}
      onDragOver={event => event.dataTransfer.types.includes(dragType) && event.preventDefault()}
      onDrop={drop}
      onContextMenu={openMenu}
      onKeyDown={openMenuByKey}
    >
      <TabButton {...strip} id={appId} icon={icon} title={title} />
      <CloseButton
        label={`关闭 ${title}`}
        iconSize={14}
        tabIndex={isFocusTarget ? 0 : -1}
        onClick={event => store.close([appId], event.currentTarget.matches(':focus'))}
      />
    </div>
  )
}

function TabMenu({ store, idPrefix }: StripProps) {
  const { tabs, menu } = useStore(store)
  if (!menu) return null
  // With the tabs a, b, c and the menu on b, the lists are b, then a and c, then c. On the last
  // tab the third list is empty, which disables its item.
  const entries = {
    关闭: [menu.id],
    关闭其他: tabs.filter(id => id !== menu.id),
    关闭右侧: tabs.slice(tabs.indexOf(menu.id) + 1),
  }
  return (
    <PointMenu label="应用标签操作" at={menu} anchor={findTab(idPrefix, menu.id)} onClose={() => store.setMenu(null)}>
      {Object.entries(entries).map(([label, ids]) => (
        <PointMenuItem key={label} disabled={ids.length === 0} onClick={() => store.close(ids)}>
          {label}
        </PointMenuItem>
      ))}
    </PointMenu>
  )
}

/**
 * Finds the tab by the id that TabButton gave it. The result is null while the tab isn't drawn, so
 * callers have to allow for that.
 */
function findTab(idPrefix: string, id: AppTabId): HTMLElement | null {
  return document.getElementById(elementIds(idPrefix, id).tab)
}
