export {
  type CloudSidebarOperation,
  isOperationId,
  isRelativePathList,
  validateCloudSidebarOperation,
} from './cloud-sidebar-operation.ts'
export { applyProjectOrganizationAction } from './organization-actions.ts'
export { withNewestEntry } from './project-fields.ts'
export {
  emptyProjectOrganization,
  localProjectKey,
  type ProjectOrganization,
  type ProjectOrganizationAction,
  type ProjectOrganizationChange,
  type ProjectOrganizationRequest,
  projectKeyOf,
  validateProjectOrganization,
} from './project-organization.ts'
export { buildProjectUpdate, isProjectArchived, type ProjectPatch, projectRevisionOf } from './project-update.ts'
export { type SessionShortcutsRecord, validateSessionShortcuts } from './session-shortcuts.ts'
export { emptySidebarPreferences, type SidebarPreferences, validateSidebarPreferences } from './sidebar-preferences.ts'
