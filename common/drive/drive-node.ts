import { matches } from '../../lib/pure/records.ts'

export type DrivePermission = 'read' | 'write' | 'manage'
export type DriveScope = 'owned' | 'shared'

/** A file or folder of the drive, as the service sends it. */
export interface DriveNode {
  id: string
  name: string
  kind: 'file' | 'folder'
  /** Null at the top level. */
  parent_id: string | null
  size_bytes: number
  /** ISO 8601. Without a zone it is UTC. */
  updated_at: string
  owner?: boolean
  effective_permission?: DrivePermission | 'no_access'
  /** Differs once the rights have changed. It is text here and a number in `DriveAclList`. */
  acl_revision?: string
  /** `active`; `deleted` or `expired` for a void upload; any other while the upload is pending. */
  status?: string
  content_md5?: string | null
}

export interface DriveNodeList {
  items: DriveNode[]
  next_cursor?: string | null
}

export interface DriveUsage {
  stored_bytes: number
  /** Held by uploads in progress. */
  reserved_bytes: number
  limit_bytes: number
}

export interface DriveAclEntry {
  user_id: number
  permission: DrivePermission
  /** Any other than `active` is a revoked right. */
  status: string
}

export interface DriveAclList {
  items?: DriveAclEntry[]
  /** The user's own right, and where it comes from. */
  node?: {
    effective_permission?: DrivePermission | 'owner' | 'no_access'
    permission_source?: 'owner' | 'inherited' | 'direct' | null
    inherited_from?: string | null
  }
  acl_revision: number
}

export interface DriveAclCandidate {
  user_id: number
  name: string
}

/** Of a node or a version. */
export function isDriveId(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{32}$/)
}

export function isValidDriveName(name: unknown): name is string {
  return matches(name, /^[^\\/\0\r\n]{1,255}$/) && name.trim() !== '' && name !== '.' && name !== '..'
}

export function allowsWriting(permission: DriveNode['effective_permission']): boolean {
  return permission === 'write' || permission === 'manage'
}
