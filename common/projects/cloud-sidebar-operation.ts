/*
 * Checks changes to cloud projects and sessions before they are treated as typed operations. The
 * `kind` picks one schema, and each schema fixes whether the target names a session and whether a
 * revision or a patch belongs to it. The guards only answer yes or no and leave the value as it
 * is.
 */
import * as v from 'valibot'
import { matches } from '../../lib/pure/records.ts'
import { countSchema, nameTextSchema, projectDescriptionSchema, projectNameSchema } from './project-fields.ts'

export function isOperationId(value: unknown): value is string {
  return matches(value, /^[A-Za-z0-9_-]{12,100}$/)
}

/**
 * The pattern refuses backslashes and colons, so neither `a\b` nor `C:x` passes. Splitting at
 * slashes then refuses empty segments, and with them a leading, trailing or double slash.
 */
const relativePathSchema = v.pipe(
  v.string(),
  v.regex(/^[^\x00-\x1f\\:]{1,2048}$/),
  v.check(path => path.split('/').every(segment => !['', '.', '..'].includes(segment))),
)
const pathListSchema = v.pipe(
  v.array(relativePathSchema),
  v.maxLength(100),
  v.check(paths => new Set(paths).size === paths.length),
)

/** Distinct paths, none of which can lead out of the folder that it is relative to. */
export function isRelativePathList(value: unknown): value is string[] {
  return v.is(pathListSchema, value)
}

const id = v.custom<string>(isOperationId)
/**
 * `v.object` lets unknown keys through, so a field that must not be there has to be named and
 * forbidden.
 */
const absent = v.optional(v.never())
const project = { computerId: v.pipe(v.string(), v.regex(/^[a-f0-9]{32}$/)), projectId: nameTextSchema }
const ofProject = { id, target: v.object({ ...project, sessionId: absent }) }
const ofSession = { id, target: v.object({ ...project, sessionId: nameTextSchema }) }

/**
 * Strict, so that an unknown key is refused, not silently ignored. An empty description is still a
 * change, since only undefined counts as not given.
 */
const patchSchema = v.pipe(
  v.strictObject({ name: v.optional(projectNameSchema), description: v.optional(projectDescriptionSchema) }),
  v.check(patch => patch.name !== undefined || patch.description !== undefined),
)

const operationSchema = v.variant('kind', [
  v.object({ kind: v.literal('session.files'), ...ofSession, expectedRevision: countSchema, paths: pathListSchema }),
  v.object({ kind: v.literal('session.create'), ...ofProject }),
  v.object({ kind: v.literal('session.restore'), ...ofSession }),
  v.object({ kind: v.literal('project.update'), ...ofProject, expectedRevision: countSchema, patch: patchSchema }),
  v.object({
    kind: v.picklist(['project.archive', 'project.restore']),
    ...ofProject,
    expectedRevision: countSchema,
    patch: absent,
  }),
])

/** A change to a cloud computer's projects, written down before it is sent so that a repeat has the same id. */
export type CloudSidebarOperation = v.InferOutput<typeof operationSchema>

export function validateCloudSidebarOperation(value: unknown): value is CloudSidebarOperation {
  return v.is(operationSchema, value)
}
