// Each is a script of its own, so that the home page doesn't wait for the conversation and the files.

export const loadHomePage = async () => (await import('./home/home-page.tsx')).HomePage
export const loadWorkspacePage = async () => (await import('./page/workspace-page.tsx')).WorkspacePage
export const loadQuickEntries = async () =>
  (await import('./quick-entries/session-quick-entries.tsx')).SessionQuickEntries
export const loadQuickSidebar = async () =>
  (await import('./sidebar/project-session-sidebar.tsx')).ProjectSessionSidebar
