/*
 * Turns a choice from the sender's library into a snapshot. `begin` lists the source anew, checks
 * that it is what the sender saw, and saves a plan; each `step` then copies one planned entry into
 * the content through `snapshots.step`. The plan's order carries meaning, as papers find their
 * attachments by position among the files copied before them.
 */
import * as v from 'valibot'
import { idOf } from '../../collaboration/addresses.ts'
import type { ObjectStore } from '../../objects/object-store.ts'
import { digest, largestTotalBytes, listOf, note, title, totalBytesOf } from '../limits.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from './artifacts.ts'
import type { Content } from './content.ts'
import { type LibraryEntry, type LibrarySources, libraryObjects, revisionOf } from './library-sources.ts'
import { nameOf } from './share-paths.ts'
import type { Snapshot, Snapshots } from './snapshots.ts'

export const libraryChoice = v.strictObject({
  objects: libraryObjects,
  entry_ids: listOf(idOf('entry')),
  revision: digest,
  title,
  note,
})

interface LibrarySnapshotsDependencies {
  snapshots: Snapshots
  artifacts: Artifacts
  librarySources: LibrarySources
  objects: ObjectStore
}

/** Copies the chosen entries of a library source, one a step. */
export class LibrarySnapshots {
  constructor(private readonly dependencies: LibrarySnapshotsDependencies) {}

  begin(ownerId: number, { objects, entry_ids, revision, title, note }: v.InferOutput<typeof libraryChoice>): string {
    const { librarySources, snapshots } = this.dependencies
    const entries = librarySources.entries(ownerId, objects)
    const chosen = entries.filter(({ id, unavailable }) => entry_ids.includes(id) && !unavailable)
    // The revision covers the whole source, so a change to an entry that wasn't chosen is refused
    // too. The count fails for an id that is unknown, unavailable or given twice: two equal ids
    // find one entry, and 1 is not 2.
    if (revisionOf(entries) !== revision || chosen.length !== entry_ids.length) throw refusal('SHARE_SOURCE_CHANGED')
    if (totalBytesOf(chosen.filter(entry => entry.kind === 'file')) > largestTotalBytes)
      throw refusal('SHARE_TOO_LARGE')
    // Choosing a/b/c.txt brings in a and a/b, though they weren't chosen. The slash keeps folder a
    // from claiming ab/c.txt.
    const holdsChosen = (folder: LibraryEntry) =>
      folder.kind === 'directory' && chosen.some(entry => 'path' in entry && entry.path.startsWith(`${folder.path}/`))
    const tree = entries.filter(
      entry => entry.kind !== 'literature' && !entry.unavailable && (chosen.includes(entry) || holdsChosen(entry)),
    )
    // Papers come last, when the files that they refer to are there.
    const plan = [...tree, ...chosen.filter(({ kind }) => kind === 'literature')]
    return snapshots.create(ownerId, { kind: 'library_objects', title, note, plan })
  }

  step(ownerId: number, id: string, expectedIndex: number): Snapshot {
    const { snapshots } = this.dependencies
    const snapshot = snapshots.readOwn<LibraryEntry>(ownerId, id, 'library_objects')
    return snapshots.step(snapshot, expectedIndex, (entry, content) => this.copy(entry, content, snapshot.plan))
  }

  private copy(entry: LibraryEntry, content: Content, plan: LibraryEntry[]): void {
    const { objects, artifacts } = this.dependencies
    if (entry.kind === 'directory') {
      content.entries.push({ kind: 'directory', path: entry.path })
    } else if (entry.kind === 'file') {
      const bytes = objects.readWhole(entry.objectId)
      // It was deleted for ever since the snapshot began.
      if (bytes.length !== entry.size_bytes) throw refusal('SHARE_SOURCE_CHANGED')
      const file = artifacts.store({ name: nameOf(entry.path), type: '', bytes })
      content.files.push(file)
      content.entries.push({ kind: 'file', path: entry.path, artifact_id: file.artifact_id })
    } else {
      // Files are copied in plan order, one artifact each, so position links the two lists. With
      // files A and B planned and a paper that names B, index 1 matches and the paper gets B's
      // artifact id. A file of the paper that wasn't chosen is not in the plan and gets no id.
      const planned = plan.filter(({ kind }) => kind === 'file')
      const attached = content.files.filter((_, index) => entry.fileIds.includes(planned[index]?.id ?? ''))
      content.literatures.push({
        ...entry.bibliography,
        id: entry.id,
        artifact_ids: attached.map(file => file.artifact_id),
      })
    }
  }
}
