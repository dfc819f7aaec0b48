/*
 * Validates the stored record of pinned and seen sessions, bounding every text and both
 * collections, so one entry out of range makes the whole record invalid.
 */
import * as v from 'valibot'
import { boundedRecord } from './project-fields.ts'

const textUpTo = (maxLength: number) => v.pipe(v.string(), v.nonEmpty(), v.maxLength(maxLength))
const id = textUpTo(600)
const label = textUpTo(1000)

/**
 * `projectId` must be present but may be null, whereas `computerId` may be missing but not null.
 */
const pinSchema = v.object({
  target: v.object({ sessionId: id, projectId: v.nullable(id), computerId: v.optional(id) }),
  title: label,
  projectName: label,
  location: label,
})

const shortcutsSchema = v.object({
  version: v.literal(1),
  pins: v.pipe(v.array(pinSchema), v.maxLength(200)),
  seen: boundedRecord(textUpTo(2000), textUpTo(4000)),
})

/** The sessions that are pinned to the sidebar, and how far each session has been seen. */
export type SessionShortcutsRecord = v.InferOutput<typeof shortcutsSchema>

export function validateSessionShortcuts(value: unknown): value is SessionShortcutsRecord {
  return v.is(shortcutsSchema, value)
}
