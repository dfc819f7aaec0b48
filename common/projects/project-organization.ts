/*
 * Defines the shape of the sidebar's organization, the keys that name its projects and the actions
 * that can change it. A key is the JSON text of a tuple, so local and cloud projects share one
 * namespace without clashing, and `isProjectPlacementKey` parses it back to check it. Types are
 * inferred from the schemas, which keeps the guard and the types in step. The organization schema
 * first checks each entry alone and then how spaces and placements fit together.
 */
import * as v from 'valibot'
import { parseJson } from '../../lib/pure/records.ts'
import { countSchema, nameTextSchema, projectNameSchema } from './project-fields.ts'

export const maxPlacements = 10_000
export const spaceIdSchema = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{1,100}$/))

/**
 * The strict tuples refuse extra elements, so `["local", "p", "x"]` is no key.
 */
const placeSchema = v.union([
  v.strictTuple([v.literal('local'), nameTextSchema]),
  v.strictTuple([v.literal('cloud'), nameTextSchema, nameTextSchema]),
])

/** The one name of a local project across the window and its stored records. */
export function localProjectKey(projectId: string): string {
  return JSON.stringify(['local', projectId])
}

/** Of a cloud project when a computer is given, else of a local one. */
export function projectKeyOf(projectId: string, computerId: string | undefined): string {
  // `projectKeyOf('r', 'computer')` gives `["cloud","computer","r"]`. An empty computer id counts
  // as none.
  return computerId ? JSON.stringify(['cloud', computerId, projectId]) : localProjectKey(projectId)
}

/** The JSON of `["local", projectId]` or of `["cloud", computerId, projectId]`. */
export function isProjectPlacementKey(key: unknown): key is string {
  // The length is tested first, so an oversized text is never parsed.
  return typeof key === 'string' && key.length <= 600 && v.is(placeSchema, parseJson(key))
}

const spaceSchema = v.object({ id: spaceIdSchema, name: projectNameSchema, position: countSchema })
const placementSchema = v.object({
  key: v.custom<string>(isProjectPlacementKey),
  spaceId: v.nullable(v.string()),
  position: countSchema,
  pinned: v.optional(v.boolean()),
})

const organizationSchema = v.pipe(
  v.object({
    revision: countSchema,
    spaces: v.pipe(v.array(spaceSchema), v.maxLength(100)),
    placements: v.pipe(v.array(placementSchema), v.maxLength(maxPlacements)),
  }),
  v.check(({ spaces, placements }) => {
    // Ids and keys must be unique, and a placement may only name a space that exists. Positions
    // aren't compared: gaps and equal numbers pass.
    const spaceIds = new Set(spaces.map(space => space.id))
    return (
      spaceIds.size === spaces.length &&
      new Set(placements.map(placement => placement.key)).size === placements.length &&
      placements.every(({ spaceId }) => spaceId === null || spaceIds.has(spaceId))
    )
  }),
)

/** How the user has grouped, ordered and pinned the projects in the sidebar. */
export type ProjectOrganization = v.InferOutput<typeof organizationSchema>
export type ProjectSpace = v.InferOutput<typeof spaceSchema>
export type ProjectPlacement = v.InferOutput<typeof placementSchema>

/**
 * The revision that the sender last saw goes with every change. In the two moves, a null
 * `beforeId` or `beforeKey` means the end, and a null `spaceId` means outside any space.
 */
export type ProjectOrganizationChange = { expectedRevision: number } & (
  | { kind: 'space.create' | 'space.rename'; id: string; name: string }
  | { kind: 'space.remove'; id: string }
  | { kind: 'space.move'; id: string; beforeId: string | null }
  | { kind: 'projects.move'; keys: string[]; spaceId: string | null }
  | { kind: 'project.move'; key: string; orderedKeys: string[]; beforeKey: string | null }
  | { kind: 'project.pin'; key: string; pinned: boolean }
)

export type ProjectOrganizationAction = { kind: 'read' } | ProjectOrganizationChange

export interface ProjectOrganizationRequest {
  /** Of the account. */
  revision: number
  action: ProjectOrganizationAction
}

export function emptyProjectOrganization(): ProjectOrganization {
  // A new object on each call, so that no two holders share the arrays.
  return { revision: 0, spaces: [], placements: [] }
}

export function validateProjectOrganization(value: unknown): value is ProjectOrganization {
  return v.is(organizationSchema, value)
}
