/*
 * Gathers the sharing views that the base layer's type asks for, each loaded on demand;
 * `satisfies` checks the set but keeps the precise types.
 */
import type { ShareViews } from '../../base/index.ts'
import { loadReceivedShareCard, loadShareDialog, loadShareOutboxCard, loadShareViewer } from '../../sharing/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'

export const shareViews = {
  ShareDialog: lazyPage(loadShareDialog),
  ReceivedShareCard: lazyPage(loadReceivedShareCard),
  ShareViewer: lazyPage(loadShareViewer),
  ShareOutboxCard: lazyPage(loadShareOutboxCard),
} satisfies ShareViews
