/**
 * Imports each sharing view's module when its loader is called, so callers needn't load the views
 * up front.
 */
export const loadShareDialog = async () => (await import('./dialog/share-dialog.tsx')).ShareDialog
export const loadShareOutboxCard = async () => (await import('./outbox/share-outbox-card.tsx')).ShareOutboxCard
export const loadReceivedShareCard = async () => (await import('./received/received-share-card.tsx')).ReceivedShareCard
export const loadShareViewer = async () => (await import('./received/share-viewer.tsx')).ShareViewer
