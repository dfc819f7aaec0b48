import {
  isProjectArchived,
  localProjectKey,
  type ProjectOrganization,
  projectKeyOf,
  projectRevisionOf,
} from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { SidebarPage } from '../../../common/workbench/index.ts'
import { type CloudWorkspace, cloudLocationOf } from '../../remote/index.ts'
import type { PageScope } from './read-session-page.ts'

/** A project as the lists show it. */
export interface SidebarProjectEntry {
  key: string
  id: string
  name: string
  /** Where it lies, one folder a line. */
  subtitle: string
  description: string
  archived: boolean
  pinned: boolean
  position: number
  revision: number
  /** It has one of these two. */
  local?: ProjectRecord
  cloud?: CloudWorkspace
}

export interface ProjectFields {
  name: string
  description: string
  /** The project's revision when the editing began, so that a change made elsewhere isn't written over. */
  expectedRevision: number
}

/** Pinned ones first, then in the user's order. Archived ones stay in the list. */
export function buildProjectList(
  projects: ProjectRecord[],
  workspaces: CloudWorkspace[],
  { placements }: ProjectOrganization,
): SidebarProjectEntry[] {
  const placed = new Map(placements.map(placement => [placement.key, placement]))
  return [...projects.map(entryOf), ...workspaces.flatMap(cloudEntriesOf)]
    .map(entry => {
      const { position = entry.position, pinned = false } = placed.get(entry.key) ?? {}
      return { ...entry, position, pinned: entry.cloud ? pinned : entry.pinned }
    })
    .sort((a, b) => Number(b.pinned) - Number(a.pinned) || a.position - b.position || a.key.localeCompare(b.key))
}

/** `query` is trimmed and in lower case. */
export function matchesProject({ name, description }: SidebarProjectEntry, query: string): boolean {
  return `${name} ${description}`.toLowerCase().includes(query)
}

export function queryOf(text: string): string {
  return text.trim().toLowerCase()
}

function entryOf(project: ProjectRecord): SidebarProjectEntry {
  const { id, name, roots, metadata, position } = project
  return {
    key: localProjectKey(id),
    id,
    name,
    subtitle: roots.map(root => root.path).join('\n') || '本地',
    description: metadata['vrd.description'] ?? '',
    archived: isProjectArchived(project),
    pinned: metadata['vrd.pinned'] === 'true',
    position,
    revision: projectRevisionOf(project),
    local: project,
  }
}

function cloudEntriesOf(cloud: CloudWorkspace): SidebarProjectEntry[] {
  return cloud.projects.map(({ id, name, description, archived, revision }, position) => {
    const place = { key: projectKeyOf(id, cloud.computer.id), subtitle: cloudLocationOf(cloud.computer), cloud }
    return { ...place, id, name, description, archived, revision, position, pinned: false }
  })
}

export function scopeOf({ id, cloud }: SidebarProjectEntry, archived: boolean, search = ''): PageScope {
  return { projectId: id, archived, search, ...(cloud && { computerId: cloud.computer.id }) }
}

export function fieldsOfProject({ name, description, revision }: SidebarProjectEntry): ProjectFields {
  return { name, description, expectedRevision: revision }
}

export function isWorthSaving(fields: ProjectFields, before: ProjectFields): boolean {
  return fields.name.trim() !== '' && (fields.name !== before.name || fields.description !== before.description)
}

/** The total once it is known, and until then what is loaded, with a plus. */
export function sessionCountOf(page: SidebarPage | undefined): string {
  if (!page) return '—'
  return String(page.total ?? `${page.sessions.length}${page.nextCursor ? '+' : ''}`)
}
