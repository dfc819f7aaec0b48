import './chrome.css'

export { ConversationHeader, WorkspaceTabStrip } from './conversation-header.tsx'
export { ExplorerActions, ExplorerTopBar } from './explorer-bars.tsx'
export { FileTreeIcon, FileTypeIcon } from './file-icons.tsx'
export { DocumentToolbar, fileWorkspaceClasses, TreeDepthGuide } from './file-workspace.tsx'
export { type OpenFileTab, OpenFileTabs } from './open-file-tabs.tsx'
