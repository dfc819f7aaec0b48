export { registerSessionChannels } from './channels.ts'
export { DraftStore } from './drafts/draft-store.ts'
