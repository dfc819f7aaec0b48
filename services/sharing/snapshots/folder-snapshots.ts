/*
 * Takes a folder from a sender in several requests, with the snapshot's plan as the state between
 * them. The manifest schema settles that the list is one well-formed tree within the size limits,
 * and `begin` saves it as the plan. `upload` marks a planned file with its artifact id,
 * `progressJson` reads those marks, and `finalize` builds the shared entries from the plan and
 * makes the snapshot active.
 */
import * as v from 'valibot'
import { idOf } from '../../collaboration/addresses.ts'
import { integerIn } from '../../http/schemas.ts'
import { sha256 } from '../../store/tokens.ts'
import { digest, largestFileBytes, largestTotalBytes, listOf, note, title, totalBytesOf } from '../limits.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from './artifacts.ts'
import type { SharedEntry } from './content.ts'
import { folded, isPortable, nameOf, parentOf } from './share-paths.ts'
import type { Snapshot, Snapshots } from './snapshots.ts'

const place = { id: idOf('entry'), path: v.pipe(v.string(), v.check(isPortable, 'must be a portable path')) }

const entry = v.variant('kind', [
  v.strictObject({ ...place, kind: v.literal('directory'), size_bytes: v.literal(0), content_sha256: v.null() }),
  v.strictObject({
    ...place,
    kind: v.literal('file'),
    size_bytes: integerIn(0, largestFileBytes),
    content_sha256: digest,
  }),
])

type Entry = v.InferOutput<typeof entry>
/**
 * `artifactId` is absent until the file's bytes have been stored; a directory never gets one.
 */
type PlannedEntry = Entry & { artifactId?: string }

/**
 * The first entry must be at the top and every later one must lie in a directory listed before it,
 * which leaves one root: a, a/b, a/b/c.txt passes, while a, b fails because b lies in no listed
 * folder.
 */
function isOneTree(entries: Entry[]): boolean {
  // Duplicates shrink the set, so a count below the number of entries shows a repeated id or
  // folded path.
  const countOf = (keyOf: (entry: Entry) => string) => new Set(entries.map(keyOf)).size
  const hasPlace = ({ path }: Entry, index: number) =>
    index === 0
      ? parentOf(path) === ''
      : entries.slice(0, index).some(above => above.kind === 'directory' && above.path === parentOf(path))
  const areDistinct =
    countOf(({ id }) => id) === entries.length && countOf(({ path }) => folded(path)) === entries.length
  return areDistinct && entries.every(hasPlace)
}

export const folderManifest = v.strictObject({
  schema_version: v.literal('vrd.local-files-snapshot/v1'),
  title,
  note,
  entries: v.pipe(
    listOf(entry),
    v.check(isOneTree, 'must be one tree of distinct names, each folder before what it holds'),
    v.check(entries => totalBytesOf(entries) <= largestTotalBytes, 'must hold at most 1 GiB'),
  ),
})

/** Files from a sender's disk: first their list, then each file's bytes, then the word that all are there. */
export class FolderSnapshots {
  constructor(private readonly dependencies: { snapshots: Snapshots; artifacts: Artifacts }) {}

  begin(ownerId: number, { title, note, entries }: v.InferOutput<typeof folderManifest>): string {
    return this.dependencies.snapshots.create(ownerId, { kind: 'local_files', title, note, plan: entries })
  }

  upload(ownerId: number, id: string, entryId: string, bytes: Uint8Array): void {
    const { snapshots, artifacts } = this.dependencies
    const snapshot = this.read(ownerId, id)
    const entry = snapshot.plan.find(planned => planned.id === entryId)
    if (entry?.kind !== 'file') throw refusal('SHARE_FILE_NOT_FOUND')
    if (bytes.length !== entry.size_bytes || sha256(bytes) !== entry.content_sha256)
      throw refusal('SHARE_FILE_MISMATCH')
    // A repeated upload ends here, so a retry adds no second artifact; it has still had to match
    // the plan.
    if (entry.artifactId) return
    const file = artifacts.store({ name: nameOf(entry.path), type: '', bytes }, entry.content_sha256)
    // `entry` is the object inside `snapshot.plan`, so this mark is saved with the snapshot.
    entry.artifactId = file.artifact_id
    snapshot.content.files.push(file)
    snapshots.save(snapshot)
  }

  finalize(ownerId: number, id: string): void {
    const snapshot = this.read(ownerId, id)
    // `sharedEntry` throws for a file without bytes, before the save, so an incomplete snapshot
    // keeps its status.
    const content = { ...snapshot.content, entries: snapshot.plan.map(sharedEntry) }
    this.dependencies.snapshots.save({ ...snapshot, content, status: 'active' })
  }

  progressJson(ownerId: number, id: string) {
    const { status, plan } = this.read(ownerId, id)
    return { snapshot_id: id, status, uploaded: plan.filter(entry => entry.artifactId).map(entry => entry.id) }
  }

  private read(ownerId: number, id: string): Snapshot<PlannedEntry> {
    return this.dependencies.snapshots.readOwn(ownerId, id, 'local_files')
  }
}

function sharedEntry({ kind, path, artifactId }: PlannedEntry): SharedEntry {
  if (kind === 'directory') return { kind, path }
  if (!artifactId) throw refusal('SNAPSHOT_NOT_READY')
  return { kind, path, artifact_id: artifactId }
}
