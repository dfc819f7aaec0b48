export { CloudRefreshButton } from './cloud-refresh-button.tsx'
export { NewProjectDialog } from './new-project/new-project-dialog.tsx'
export { ConversationSearch } from './search/conversation-search.tsx'
