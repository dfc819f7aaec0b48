/*
 * Defines, validates and creates the sidebar's stored view state, with bounds on its maps, texts
 * and scroll offsets.
 */
import * as v from 'valibot'
import { boundedRecord } from './project-fields.ts'

const key = v.pipe(v.string(), v.maxLength(599))
/**
 * Fractions are allowed, since scroll offsets needn't be whole pixels.
 */
const scrollOffset = v.pipe(v.number(), v.minValue(0), v.maxValue(100_000_000))

const preferencesSchema = v.object({
  collapsed: boundedRecord(key, v.boolean()),
  expanded: boundedRecord(key, v.boolean()),
  recent: boundedRecord(key, v.pipe(v.string(), v.maxLength(200))),
  scroll: v.object({ projects: scrollOffset, recycle: scrollOffset }),
})

export type SidebarPreferences = v.InferOutput<typeof preferencesSchema>

export function validateSidebarPreferences(value: unknown): value is SidebarPreferences {
  return v.is(preferencesSchema, value)
}

/**
 * Builds new maps each time, so filling one result can't alter another.
 */
export function emptySidebarPreferences(): SidebarPreferences {
  return { collapsed: {}, expanded: {}, recent: {}, scroll: { projects: 0, recycle: 0 } }
}
