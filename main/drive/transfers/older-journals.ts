/*
 * Reads and writes two lists of unfinished uploads in the drafts store, and derives the keys under
 * which their records are found. A file's key covers its path, destination, size and digests, so a
 * changed file no longer matches its old record. The schemas give the shape of a record, but
 * `read` doesn't apply them: whoever reads a journal must check what it gets.
 */
import * as v from 'valibot'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { Succession } from './tasks/task-records.ts'
import type { FileDigests } from './upload/file-chunks.ts'

/** A list in the drafts store, under the account that is signed in. Nothing stored reads as an empty list. */
export interface Journal {
  read(): Promise<unknown>
  write(records: unknown[]): Promise<unknown>
}

/** What the uploads outside any task keep. A task continues those that it finds begun there. */
export interface OlderJournals {
  parts: Journal
  folders: Journal
}

export interface Drafts {
  action(
    request: { kind: 'read'; key: string } | { kind: 'write'; key: string; value: unknown },
    internal: true,
  ): Promise<unknown>
}

const hex64 = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))
/**
 * Lower case only, with the dashes in their places. Any version of UUID passes.
 */
const uuid = v.pipe(v.string(), v.regex(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/))
const time = v.pipe(v.number(), v.finite())

export const multipartRecordSchema = v.object({
  key: hex64,
  operationId: v.pipe(v.string(), v.regex(/^[0-9a-f-]{36}$/)),
  createdAt: time,
})

export const folderItemSchema = v.object({
  /** Joined with `/`; empty for the folder itself. */
  path: v.string(),
  operationId: uuid,
  nodeId: v.optional(v.pipe(v.string(), v.regex(/^[0-9a-f]{32}$/))),
})

export const folderRecordSchema = v.object({
  key: hex64,
  createdAt: time,
  manifest: hex64,
  entries: v.pipe(v.array(folderItemSchema), v.maxLength(200)),
  completedAt: v.optional(time),
})

export type FolderSaveRecord = v.InferOutput<typeof folderRecordSchema>
export type RecordedItem = v.InferOutput<typeof folderItemSchema>

/**
 * A file is matched with an older upload only when its own parts have this size, as the key
 * includes the digests of the parts.
 */
export const olderPartSize = 8 * MiB

export const isUuid = (value: unknown): value is string => v.is(uuid, value)

export function olderJournalsIn(drafts: Drafts): OlderJournals {
  // Missing and null both read as an empty list. Any other value is passed on as it is, list or
  // not.
  const journalAt = (key: string): Journal => ({
    read: async () => (await drafts.action({ kind: 'read', key }, true)) ?? [],
    write: value => drafts.action({ kind: 'write', key, value }, true),
  })
  return { parts: journalAt('share-cloud-outbox'), folders: journalAt('share-cloud-folder-outbox') }
}

/**
 * The order of the fields and the empty strings for missing version ids are part of the hash.
 * Changing either would orphan the records already stored.
 */
export function multipartKey(
  file: { path: string; parentId: string | null; size: number } & FileDigests & Succession,
): string {
  const { path, parentId, size, digest, parts, versionNodeId = '', expectedVersionId = '' } = file
  return sha256Hex(JSON.stringify([path, parentId, size, digest, parts, versionNodeId, expectedVersionId]))
}

/**
 * The account is part of this key, so the same folder saved to the same place under two accounts
 * gives two records.
 */
export function folderSaveKey(accountKey: string, path: string, parentId: string | null, destinationName = ''): string {
  return sha256Hex(JSON.stringify([accountKey, path, parentId, destinationName]))
}
