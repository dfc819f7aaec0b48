/*
 * Keeps the drive view as one JSON record in session storage, next to the account revision it
 * belongs to. Reading turns the text into a record, treats a record of another revision as empty,
 * and then checks field by field, so one bad field doesn't cost the others.
 */
import * as v from 'valibot'
import type { DriveNode, DriveScope } from '../../../common/drive/index.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { parseScrollPositions, type ScrollPositions } from '../../base/index.ts'
import type { DrivePath } from '../nodes/drive-path.ts'

const storageKey = 'vrd:library-view'

/** What the user was looking at, kept over a reload of the window. */
export interface DriveView {
  scope: DriveScope
  path: DrivePath
  recycled: boolean
  selectedFile: string | null
  previewNodeId: string | null
  previewTabs: readonly DriveNode[]
  scroll: ScrollPositions
}

const textOrNull = v.fallback(v.nullable(v.string()), null)
/**
 * A negative number is corrected, not refused: -1 becomes 0. A string or an infinite number fails
 * the schema, and what happens then is up to the field that uses it.
 */
const distance = v.pipe(v.number(), v.finite(), v.toMinValue(0))
const permission = lenient(v.picklist(['read', 'write', 'manage', 'no_access']))

const pathEntrySchema = v.object({ id: v.string(), name: v.string(), permission })
/**
 * Only id, name and kind can make a node fail as a whole; the fields after them have a substitute
 * or are left out.
 */
const nodeSchema = v.object({
  id: v.string(),
  name: v.string(),
  kind: v.picklist(['file', 'folder']),
  parent_id: textOrNull,
  size_bytes: v.fallback(distance, 0),
  updated_at: v.fallback(v.string(), ''),
  owner: lenient(v.boolean()),
  effective_permission: permission,
  acl_revision: lenient(v.string()),
})

/** Each field falls back by itself. What was stored under another account revision isn't read. */
export function readDriveView(accountRevision: number): DriveView {
  const record = readRecord()
  const stored = record.accountRevision === accountRevision ? record : {}
  return {
    scope: stored.scope === 'shared' ? 'shared' : 'owned',
    path: itemsOf(stored.path).flatMap(entry => parsed(pathEntrySchema, entry) ?? []),
    recycled: stored.recycled === true,
    selectedFile: v.parse(textOrNull, stored.selectedFile),
    previewNodeId: v.parse(textOrNull, stored.previewNodeId),
    previewTabs: itemsOf(stored.previewTabs).flatMap(tab => sanitizeDriveNode(tab) ?? []),
    scroll: parseScrollPositions(stored.scroll),
  }
}

export function writeDriveView(accountRevision: number, view: DriveView): void {
  try {
    sessionStorage.setItem(storageKey, JSON.stringify({ accountRevision, ...view }))
  } catch {
    // The page only starts at its root after a reload.
  }
}

function sanitizeDriveNode(value: unknown): DriveNode | undefined {
  return parsed(nodeSchema, value)
}

function readRecord(): Record<string, unknown> {
  try {
    // A missing entry reads as an empty record and broken JSON ends in the catch. Both lack an
    // accountRevision, so readDriveView then gives its defaults.
    return fieldsOf(JSON.parse(sessionStorage.getItem(storageKey) ?? '{}'))
  } catch {
    return {}
  }
}

/**
 * Gives undefined instead of throwing, which lets callers write "?? []" inside flatMap and so drop
 * just the entry that failed.
 */
function parsed<Schema extends v.GenericSchema>(schema: Schema, value: unknown): v.InferOutput<Schema> | undefined {
  const result = v.safeParse(schema, value)
  return result.success ? result.output : undefined
}

function itemsOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
