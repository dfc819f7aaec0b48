export type { DraftStore } from './drafts/draft-store.ts'
export { startDrafts } from './drafts/start.ts'
