export {
  type CloudSessionTarget,
  type CloudWorkspace,
  cloudErrorText,
  cloudLocationOf,
  cloudTargetKey,
  pollCloudQuery,
} from './client/index.ts'
export { CloudRefreshButton } from './cloud-refresh-button.tsx'
export type { CloudComputersStore } from './computers/cloud-computers-store.ts'
export { findWorkspace } from './computers/cloud-picture.ts'
export { readCloudComputers, useCloudComputers } from './computers/use-cloud-computers.ts'
export { type CloudDraftsStore, cloudDraftsOf } from './drafts/cloud-drafts-store.ts'
export { CloudComputerManager } from './manager/computer-manager.tsx'
export { NewProjectDialog } from './new-project/new-project-dialog.tsx'
export { CloudSidebarOperationRunner } from './operations/sidebar-operation-runner.ts'
export { ConversationSearch } from './search/conversation-search.tsx'
export { cloudTabsOf } from './session/tab-states.ts'
export { CloudUsageSettings } from './settings/cloud-usage-settings.tsx'
export { DeviceSettingsPage } from './settings/device-settings-page.tsx'
export { RunningStatusPanel } from './status/running-status-panel.tsx'
export { CloudSessionView } from './view/cloud-session-view.tsx'
