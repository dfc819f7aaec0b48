export { capturePanePosition, type PanePosition, restorePanePosition } from './pane-position.ts'
export { captureTextAnchor, isLaidOut, type TextAnchor, textAnchorShift } from './text-anchor.ts'
export { useReadingPresence } from './use-reading-presence.ts'
export { isWindowWatched, onWindowWatchedChange } from './window-attention.ts'
