/*
 * Types what can be asked of the browser and what it reports, and maps keys to commands. An action
 * is told apart by its `kind`, and a request is such an action together with its task. An event
 * brings either a task's whole state or a single command.
 */
import type { BrowserTaskState, SiteAnswer } from './task-state.ts'

/** In CSS pixels of the window's page. */
export interface BrowserArea {
  x: number
  y: number
  width: number
  height: number
}

export type ToolbarMenuName = 'more' | 'downloads'

type PlainTabKind = 'activate' | 'close' | 'reload' | 'stop' | 'back' | 'forward' | 'copyURL' | 'external'

export type BrowserAction =
  | { kind: 'state' | 'home' | 'restore' }
  | { kind: 'present'; visible: boolean; obscured: boolean; bounds: BrowserArea }
  | { kind: 'create'; url?: string; background?: boolean }
  | { kind: 'clearData'; origin?: string }
  | { kind: 'download'; id: string; operation: 'cancel' | 'open' | 'reveal' }
  | { kind: 'menu'; menu: ToolbarMenuName; x: number; y: number }
  | { kind: PlainTabKind | 'print' | 'pdf' | 'suspend'; tabId: string }
  | { kind: 'navigate'; tabId: string; url: string }
  | { kind: 'zoom'; tabId: string; factor: number }
  | { kind: 'find'; tabId: string; text: string; next?: boolean; forward?: boolean }
  | ({ kind: 'answer'; challengeId: string } & SiteAnswer)

/** A `create` that repeats its `requestId` opens no second tab. */
export type ResearchBrowserRequest = BrowserAction & { taskId: string; ownerEpoch?: string; requestId?: string }

/**
 * Wider than `KeyCommand`: `data`, `moreClosed` and `downloadsClosed` have no key in
 * `browserShortcuts`.
 */
export type BrowserCommand = KeyCommand | 'data' | `${ToolbarMenuName}Closed`

export type ResearchBrowserEvent =
  { kind: 'state'; state: BrowserTaskState } | { kind: 'shortcut'; taskId: string; command: BrowserCommand }

type KeyCommand = 'address' | 'find' | 'reload' | 'close' | 'new' | 'restore'

/** With Control, or with Command on macOS. They mean the same in the window and in a page. */
export const browserShortcuts: readonly { key: string; shift?: boolean; command: KeyCommand }[] = [
  { key: 'l', command: 'address' },
  { key: 'f', command: 'find' },
  { key: 'r', command: 'reload' },
  { key: 'w', shift: false, command: 'close' },
  { key: 't', shift: false, command: 'new' },
  { key: 't', shift: true, command: 'restore' },
]

export function findShortcutCommand(key: string, withShift: boolean): BrowserCommand | undefined {
  // An entry without `shift` takes on the value of `withShift`, so it matches either way: L with
  // Shift is still `address`. W with Shift finds nothing, and T gives `restore` instead of `new`.
  // The key is lowercased because it arrives as a capital while Shift is held.
  return browserShortcuts.find(one => one.key === key.toLowerCase() && (one.shift ?? withShift) === withShift)?.command
}
