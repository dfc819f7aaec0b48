/*
 * Lists what a sender may share from the drive, the asset library and papers. `entries` walks the
 * chosen objects, and `judged` marks those entries that can't be shared with a reason instead of
 * dropping them. `sourceJson` describes that list to the sender with a revision, a hash by which a
 * later choice can be checked against a fresh listing. Byte digests are worked out just for this
 * description and are kept by object id.
 */
import { createHash } from 'node:crypto'
import * as v from 'valibot'
import type { Drive } from '../../drive/drive.ts'
import type { DriveNode } from '../../drive/tree/nodes.ts'
import { hexId, integerIn } from '../../http/schemas.ts'
import { type Assets, objectIdOf } from '../../library/assets.ts'
import type { PaperFields, Papers } from '../../literature/papers.ts'
import type { ObjectStore } from '../../objects/object-store.ts'
import { sha256 } from '../../store/tokens.ts'
import { largestFileBytes, listOf, mostItems } from '../limits.ts'
import { refusal, unlessRefused } from '../refusals.ts'
import { folded, isPortable } from './share-paths.ts'

export const libraryObjects = listOf(
  v.variant('kind', [
    v.strictObject({ kind: v.picklist(['cloud_file', 'cloud_folder', 'literature']), id: hexId }),
    v.strictObject({ kind: v.picklist(['asset', 'placement', 'folder']), id: integerIn(1) }),
  ]),
)

export type LibraryObject = v.InferOutput<typeof libraryObjects>[number]

/** A stored object never changes, so its id stands for its bytes. */
export type LibraryEntry = { id: string; unavailable?: string } & (
  | { kind: 'directory'; path: string }
  | { kind: 'file'; path: string; objectId: string; size_bytes: number }
  | { kind: 'literature'; bibliography: PaperFields; fileIds: string[] }
)

interface LibrarySourcesDependencies {
  drive: Drive
  assets: Assets
  papers: Papers
  objects: ObjectStore
}

/**
 * Derived from the kind and id alone, so listing an object again gives the same entry id, and
 * asset 7 differs from asset-folder 7.
 */
const entryId = (...names: (string | number)[]) => `entry_${sha256(names.join(':')).slice(0, 32)}`

/**
 * Hashes the JSON text, so order counts: the same entries in another order give another revision,
 * as does a new name or a changed `unavailable`.
 */
export const revisionOf = (value: unknown) => sha256(JSON.stringify(value))

/** Describes what can be shared of drive nodes, resources and papers. It changes nothing. */
export class LibrarySources {
  private readonly digests = new Map<string, string>()

  constructor(private readonly dependencies: LibrarySourcesDependencies) {}

  /** A folder comes before what lies in it, and a paper before its files. */
  entries(accountId: number, objects: LibraryObject[]): LibraryEntry[] {
    const entries = new Map<string, LibraryEntry>()
    // Holds two sorts of key: the folded path of an accepted entry, and an accepted folder's
    // unfolded path with a slash after it.
    const taken = new Set<string>()
    for (const object of objects) {
      for (const entry of this.entriesOf(accountId, object)) {
        // The first mention of an entry wins, as when a folder and a file inside it are both
        // chosen. The check comes before `judged`, which would otherwise find the entry's own path
        // taken and refuse it.
        if (!entries.has(entry.id)) entries.set(entry.id, judged(entry, taken))
        if (entries.size > mostItems) throw refusal('SHARE_TOO_LARGE')
      }
    }
    return [...entries.values()]
  }

  async sourceJson(accountId: number, objects: LibraryObject[]) {
    const entries = this.entries(accountId, objects)
    const described = []
    for (const entry of entries) {
      const { id, kind } = entry
      described.push({ id, kind, revision: revisionOf(entry), ...(await this.detailsJson(entry, entries)) })
    }
    return { schema_version: 'vrd.library-source/v1', revision: revisionOf(entries), entries: described }
  }

  private async detailsJson(entry: LibraryEntry, all: LibraryEntry[]) {
    if (entry.kind === 'literature') {
      const full_text = all.some(({ id, unavailable }) => entry.fileIds.includes(id) && !unavailable)
      return { bibliography: entry.bibliography, full_text }
    }
    const { path, unavailable } = entry
    // An unavailable file is described without a size or digest, so its bytes aren't read.
    if (entry.kind === 'directory' || unavailable) return { path, unavailable }
    return { path, size_bytes: entry.size_bytes, content_sha256: await this.digestOf(entry.objectId) }
  }

  private async digestOf(objectId: string): Promise<string> {
    const known = this.digests.get(objectId)
    if (known) return known
    const hash = createHash('sha256')
    for await (const chunk of this.dependencies.objects.read(objectId)) hash.update(chunk)
    const digest = hash.digest('hex')
    this.digests.set(objectId, digest)
    return digest
  }

  private entriesOf(accountId: number, object: LibraryObject): Iterable<LibraryEntry> {
    const { drive, assets } = this.dependencies
    switch (object.kind) {
      case 'literature':
        return this.paperEntries(accountId, object.id)
      case 'cloud_file':
      case 'cloud_folder': {
        const kind = object.kind === 'cloud_file' ? 'file' : 'folder'
        // A share lets others in, as a grant does, and so takes the same right.
        const node = drive.access.require(accountId, object.id, 'manage', kind)
        return this.nodeEntries(node, '', drive.nodes.subtree(node.id))
      }
      case 'folder':
        return this.assetFolderEntries(accountId, object.id, '')
      default:
        return [assetEntry(assets.read(accountId, object.id), '')]
    }
  }

  private *nodeEntries(node: DriveNode, above: string, subtree: DriveNode[]): Iterable<LibraryEntry> {
    const place = { id: entryId('node', node.id), path: above + node.name }
    if (node.kind === 'file') {
      const { id, sizeBytes } = this.dependencies.drive.versions.read(node)
      return yield { ...place, kind: 'file', objectId: id, size_bytes: sizeBytes }
    }
    yield { ...place, kind: 'directory' }
    // Leaving out an inactive folder leaves out all beneath it, since the walk doesn't enter it.
    const children = subtree.filter(({ parentId, status }) => parentId === node.id && status === 'active')
    // A fixed order keeps the revision steady between listings. `<` compares UTF-16 units, so B
    // comes before a.
    for (const child of children.toSorted((one, other) => (one.name < other.name ? -1 : 1))) {
      yield* this.nodeEntries(child, `${place.path}/`, subtree)
    }
  }

  private *assetFolderEntries(accountId: number, folderId: number, above: string): Iterable<LibraryEntry> {
    const { assets } = this.dependencies
    // If `mostItems` assets come back, they and the folder's own entry exceed the limit in
    // `entries`, so a folder that fills the page is refused and not cut short.
    const { items } = assets.page(accountId, folderId, 1, mostItems)
    const folders = assets.folders(accountId)
    const path = above + folders.find(({ id }) => id === folderId)?.name
    yield { id: entryId('asset-folder', folderId), kind: 'directory', path }
    yield* items.map(asset => assetEntry(asset, `${path}/`))
    for (const { id } of folders.filter(folder => folder.parent_id === folderId)) {
      yield* this.assetFolderEntries(accountId, id, `${path}/`)
    }
  }

  private paperEntries(accountId: number, paperId: string): LibraryEntry[] {
    const { papers } = this.dependencies
    const paper = papers.read(papers.requireOwn(accountId, paperId))
    const { title, authors, year, journal, abstract, doi, pmid, pmcid, arxiv_id } = paper
    const files = paper.files.map(({ id, name }): LibraryEntry => {
      // A file whose version is refused stays in the list as unavailable, and the paper itself can
      // still be shared.
      const version = unlessRefused(() => papers.files.version(accountId, paperId, id))
      // The path is the bare name, so files of two papers with the same name clash and the later
      // one is marked.
      const file = { id: entryId('paper-file', id), kind: 'file', path: name } as const
      if (!version) return { ...file, objectId: '', size_bytes: 0, unavailable: '原件已不可访问。' }
      return { ...file, objectId: version.id, size_bytes: version.sizeBytes }
    })
    // Naming the fields keeps the paper's others out of the share and the revision.
    const bibliography = { title, authors, year, journal, abstract, doi, pmid, pmcid, arxiv_id }
    const fileIds = files.map(({ id }) => id)
    return [{ id: entryId('paper', paperId), kind: 'literature', bibliography, fileIds }, ...files]
  }
}

function assetEntry(asset: { id: number; file_name: string; size_bytes: number }, above: string): LibraryEntry {
  const { id, file_name, size_bytes } = asset
  return { id: entryId('asset', id), kind: 'file', path: above + file_name, objectId: objectIdOf(id), size_bytes }
}

function judged(entry: LibraryEntry, taken: Set<string>): LibraryEntry {
  if (entry.kind === 'literature' || entry.unavailable) return entry
  const refused = (unavailable: string) => ({ ...entry, unavailable })
  if (!isPortable(entry.path)) return refused('名称或层级不支持跨平台分享。')
  // A folder that lost its name to another takes all beneath it along.
  const parent = entry.path.slice(0, entry.path.lastIndexOf('/') + 1)
  // For a/b.txt the parent key is a/, which is there only if such a folder was accepted earlier;
  // b.txt has no parent and skips that test.
  if (taken.has(folded(entry.path)) || (parent && !taken.has(parent))) return refused('存在跨平台重名，请先调整名称。')
  if (entry.kind === 'file' && entry.size_bytes > largestFileBytes) return refused('单文件最多 100 MiB。')
  // Reached only by accepted entries, so a file over the size limit doesn't hold its name against
  // a later one.
  taken.add(folded(entry.path))
  if (entry.kind === 'directory') taken.add(`${entry.path}/`)
  return entry
}
