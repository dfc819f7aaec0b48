import {
  isProjectArchived,
  localProjectKey,
  type ProjectOrganization,
  projectRevisionOf,
} from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { SidebarPage } from '../../../common/workbench/index.ts'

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
  local: ProjectRecord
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
  { placements }: ProjectOrganization,
): SidebarProjectEntry[] {
  const positions = new Map(placements.map(({ key, position }) => [key, position]))
  return projects
    .map(entryOf)
    .map(entry => ({ ...entry, position: positions.get(entry.key) ?? entry.position }))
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
