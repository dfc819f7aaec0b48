export { stripStickerMarkers } from './history/quotes.ts'
export { CollaborationAvatar } from './parts/collaboration-avatar.tsx'
export { formatExactCollaborationTime } from './parts/times.ts'
export { CollaborationApi } from './service/collaboration-api.ts'
export { prewarmImages, resetCollaborationWindowState, startCollaborationSync } from './sync/collaboration-sync.ts'
export { startCollaborationPoller } from './sync/poller.ts'
export { reportViewedConversation, watchDesktopPresence } from './sync/window-presence.ts'

/**
 * The page's module is imported when this is called, not together with this index. Later calls get
 * the same module from the module cache, so callers may ask repeatedly.
 */
export const loadDirectMessagesPage = async () => (await import('./page/direct-messages-page.tsx')).DirectMessagesPage
