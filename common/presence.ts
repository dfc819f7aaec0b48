/**
 * Decides whether the window counts as being in front of the user, which needs all four fields to
 * agree: a focused window that is already quitting or updating doesn't count.
 */
export type PresencePhase = 'running' | 'confirmingQuit' | 'quitting' | 'osEnding' | 'updating'

export interface WindowPresence {
  phase: PresencePhase
  visible: boolean
  minimized: boolean
  focused: boolean
}

export interface WindowPreferencesRecord {
  closeAction: 'background'
  backgroundHintSeen: boolean
}

/** Where the tray and the update reminder can send the window. */
export type DesktopSection = 'collaboration' | 'tasks' | 'settings' | 'updates'

export function isForegroundPresence({ phase, visible, minimized, focused }: WindowPresence): boolean {
  return visible && !minimized && focused && phase === 'running'
}
