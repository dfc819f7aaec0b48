import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { clamp } from '../../../lib/pure/clamp.ts'
import { moveInMenu } from '../../ui/index.ts'
import type { DriveContextMenu, DrivePageStore } from './drive-page-store.ts'
import { type MenuEntry, menuEntries } from './node-actions.ts'
import { usePageStatus } from './use-page-status.ts'

const menuSize = { width: 248, height: 320 }
const margin = 8

/** For `onContextMenu`. The elements around the one that asks don't hear of it. */
export function openContextMenu(
  page: DrivePageStore,
  event: MouseEvent,
  target: Pick<DriveContextMenu, 'node' | 'path'>,
): void {
  event.preventDefault()
  event.stopPropagation()
  const x = clamp(event.clientX, margin, window.innerWidth - menuSize.width - margin)
  const y = clamp(event.clientY, margin, window.innerHeight - menuSize.height - margin)
  page.showMenu({ ...target, x, y })
}

/** The menu key and Shift+F10 act as a right click just below the control that has the focus. */
export function openContextMenuByKey(event: KeyboardEvent): void {
  const isMenuKey = event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)
  if (!isMenuKey || !(event.target instanceof Element)) return
  const { left, bottom } = event.target.getBoundingClientRect()
  const click = { bubbles: true, cancelable: true, clientX: left + margin, clientY: bottom }
  const wasTaken = !event.target.dispatchEvent(new window.MouseEvent('contextmenu', click))
  if (wasTaken) event.preventDefault()
}

export function ContextMenu({ page, menu }: { page: DrivePageStore; menu: DriveContextMenu }) {
  const { blocked } = usePageStatus(page)
  const element = useRef<HTMLDivElement>(null)
  const [opener] = useState(document.activeElement)

  useLayoutEffect(() => element.current?.showPopover(), [])
  // A refresh disables every entry, and the one that had the focus loses it. The menu itself holds it meanwhile.
  useLayoutEffect(() => {
    const first = blocked ? undefined : element.current?.querySelector<HTMLElement>('button:enabled')
    ;(first ?? element.current)?.focus()
  }, [blocked])

  useEffect(() => {
    function closeIfOutside({ target }: PointerEvent) {
      if (!(target instanceof Node && element.current?.contains(target))) page.showMenu(undefined)
    }
    document.addEventListener('pointerdown', closeIfOutside, { capture: true })
    return () => document.removeEventListener('pointerdown', closeIfOutside, { capture: true })
  }, [page])

  /** The focus goes back first, so that a dialog or a preview takes the opener for its own. */
  function close() {
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    page.showMenu(undefined)
  }

  function choose({ keepsMenu, run }: MenuEntry) {
    if (!keepsMenu) close()
    run()
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Escape') event.preventDefault()
    if (event.key === 'Escape' || event.key === 'Tab') close()
    else moveInMenu(event, event.currentTarget)
  }

  return (
    <div
      ref={element}
      role="menu"
      popover="manual"
      tabIndex={-1}
      className="vrd-floating-menu vrd-drive-menu"
      style={{ left: menu.x, top: menu.y, width: menuSize.width, maxHeight: menuSize.height }}
      aria-label={menu.node ? `${menu.node.name}操作` : '目录操作'}
      onKeyDown={onKeyDown}
      onContextMenu={event => event.preventDefault()}
    >
      {menuEntries(page, menu).map(entry => (
        <button
          key={entry.label}
          type="button"
          role="menuitem"
          className="vrd-menu-item"
          disabled={blocked || entry.disabled}
          onClick={() => choose(entry)}
        >
          {entry.label}
        </button>
      ))}
    </div>
  )
}
