/*
 * Turns a user's patch into the parameters for updating a project in the runtime. The revision
 * that the caller saw is compared first, then the patch is checked, and its fields are written as
 * texts into a copy of the metadata. The metadata goes out whole, so entries under foreign keys
 * are carried along.
 */
import * as v from 'valibot'
import { DesktopError, invalidInput } from '../errors/index.ts'
import type { ProjectRecord } from '../runtime/index.ts'
import { projectDescriptionSchema, projectNameSchema } from './project-fields.ts'

/** The runtime knows a project's name. All else that we keep about it lies in its metadata, as texts. */
type Project = Pick<ProjectRecord, 'id' | 'name' | 'metadata'>

const patchSchema = v.object({
  name: v.optional(projectNameSchema),
  description: v.optional(projectDescriptionSchema),
  archived: v.optional(v.boolean()),
  pinned: v.optional(v.boolean()),
})

export type ProjectPatch = v.InferOutput<typeof patchSchema> & { expectedRevision?: number }

export function projectRevisionOf({ metadata }: Pick<Project, 'metadata'>): number {
  const text = metadata['vrd.projectRevision'] ?? ''
  // Fifteen digits stay within the integers that a number holds exactly. A missing or malformed
  // revision counts as 0.
  return /^\d{1,15}$/.test(text) ? Number(text) : 0
}

/** The parameters of the runtime's `project/update`. */
export function buildProjectUpdate(project: Project, patch: ProjectPatch) {
  const revision = projectRevisionOf(project)
  // A patch without `expectedRevision` skips this comparison and applies to whatever revision is
  // there.
  if (patch.expectedRevision !== undefined && patch.expectedRevision !== revision) {
    throw new DesktopError('PROJECT_REVISION_CONFLICT', '项目已被修改，请刷新后重试。')
  }
  if (!v.is(patchSchema, patch)) throw invalidInput('项目名称、描述或状态无效。')

  const metadata = { ...project.metadata }
  for (const field of ['description', 'archived', 'pinned'] as const) {
    // False is written as 'false' and an empty description as '', so both can undo an earlier
    // value. Undefined leaves the entry alone.
    if (patch[field] !== undefined) metadata[`vrd.${field}`] = String(patch[field])
  }
  if (changesSubstance(project, patch)) metadata['vrd.projectRevision'] = String(revision + 1)
  return { projectId: project.id, ...(patch.name !== undefined && { name: patch.name.trim() }), metadata }
}

export function isProjectArchived({ metadata }: Pick<Project, 'metadata'>): boolean {
  return metadata['vrd.archived'] === 'true'
}

/** Pinning doesn't count: it must not make somebody's edit of the description fail. */
function changesSubstance({ name, metadata }: Project, patch: ProjectPatch): boolean {
  // Each pair is the wanted value and the present one, with the same defaults that a reader of
  // missing metadata would assume.
  const pairs = [
    [patch.name?.trim(), name],
    [patch.description, metadata['vrd.description'] ?? ''],
    [patch.archived, isProjectArchived({ metadata })],
  ]
  return pairs.some(([wanted, current]) => wanted !== undefined && wanted !== current)
}
