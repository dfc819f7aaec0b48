/*
 * Wraps a session's entry in a context menu that opens the session or pins it to the collapsed
 * rail. The pins come from the shortcuts store of the given revision, and the items follow its
 * state. Opening is left to the caller.
 */
import type { ReactNode } from 'react'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from '../../ui/index.ts'
import { useStore } from '../store/index.ts'
import { pinIndexOf, type SessionPin } from './session-shortcuts.ts'
import type { SessionShortcutsStore } from './session-shortcuts-store.ts'
import { useSessionShortcuts } from './use-session-shortcuts.ts'
import './sessions.css'

interface SessionPinMenuProps {
  revision: number
  /** What the menu would pin. */
  pin: SessionPin
  onOpen: () => void
  children: ReactNode
}

/** The context menu of a session's entry. */
export function SessionPinMenu({ revision, pin, onOpen, children }: SessionPinMenuProps) {
  const shortcuts = useSessionShortcuts(revision)
  return (
    <ContextMenu>
      <ContextMenuTrigger className="vrd-session-pin-menu">{children}</ContextMenuTrigger>
      <ContextMenuContent aria-label={`会话快捷操作：${pin.title}`}>
        <ContextMenuItem onClick={onOpen}>打开会话</ContextMenuItem>
        <PinItems shortcuts={shortcuts} pin={pin} />
      </ContextMenuContent>
    </ContextMenu>
  )
}

function PinItems({ shortcuts, pin }: { shortcuts: SessionShortcutsStore; pin: SessionPin }) {
  // Toggling is disabled until the record has been read, as the store would ignore it. `error`
  // covers a failed read, a failed save and a refused pin alike; `retry` reads again in the first
  // case, and otherwise clears the message and saves.
  const { value, loaded, error } = useStore(shortcuts)
  return (
    <>
      <ContextMenuItem disabled={!loaded} onClick={() => shortcuts.togglePin(pin)}>
        {pinIndexOf(value, pin.target) >= 0 ? '取消固定到折叠栏' : '固定到折叠栏'}
      </ContextMenuItem>
      {error && (
        <ContextMenuItem title={error} onClick={() => shortcuts.retry()}>
          重试保存快捷入口
        </ContextMenuItem>
      )}
    </>
  )
}
