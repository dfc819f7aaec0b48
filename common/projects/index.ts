export {
  emptyProjectOrganization,
  isProjectPlacementKey,
  type ProjectOrganization,
  type ProjectOrganizationAction,
  type ProjectOrganizationRequest,
  validateProjectOrganization,
} from './project-organization.ts'
