export type { DraftStore } from './drafts/draft-store.ts'
export { startDrafts } from './drafts/start.ts'
export * from './home/index.ts'
export * from './queue/index.ts'
