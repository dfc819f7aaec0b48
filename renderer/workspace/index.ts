export { HomePage } from './home/home-page.tsx'
export { WorkspacePage } from './page/workspace-page.tsx'
export { SessionQuickEntries } from './quick-entries/session-quick-entries.tsx'
export { ProjectSessionSidebar } from './sidebar/project-session-sidebar.tsx'
