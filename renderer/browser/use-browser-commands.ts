/*
 * Brings two sources of commands to one table of actions: the store's command events and shortcuts
 * pressed in the window. Both need the browser to be visible, but only the window's keys also stop
 * while it is blocked.
 */
import { useEffect, useEffectEvent } from 'react'
import { type BrowserCommand, findShortcutCommand } from '../../common/browser/index.ts'
import { hasShortcutKey, isComposing } from '../ui/index.ts'
import type { BrowserChromeStore } from './browser-chrome-store.ts'

/** Runs the commands of the window's keys and those that the desktop passes on, while the browser is on screen. */
export function useBrowserCommands(
  store: BrowserChromeStore,
  { visible, blocked }: { visible: boolean; blocked: boolean },
  actions: Record<BrowserCommand, () => void>,
): void {
  // Calls the actions of the latest render, so callers can pass new closures each time without the
  // listeners being attached anew.
  const run = useEffectEvent((command: BrowserCommand) => actions[command]())

  useEffect(() => (visible ? store.commands.on('command', run) : undefined), [store, visible])

  useEffect(() => {
    if (!visible || blocked) return
    function onKeyDown(event: KeyboardEvent) {
      if (isComposing(event) || event.altKey || !hasShortcutKey(event)) return
      const command = findShortcutCommand(event.key, event.shiftKey)
      if (!command) return
      // Reached only for a known shortcut, so other keys keep their usual effect.
      event.preventDefault()
      run(command)
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [visible, blocked])
}
