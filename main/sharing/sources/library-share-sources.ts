/*
 * Offers papers and drive objects for sharing by asking the service to describe them. The answer
 * is checked field by field, turned into candidates and kept with the requested objects as a
 * capture. Preparation finds that capture, asks for the description again and goes on only if the
 * revision is the same. The payload names objects and entry ids and carries no file content.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  areDistinct,
  checkBibliography,
  folderShareLimits,
  isHex32,
  isServiceId,
  isSha256,
  type LibraryObject,
  maxShareTitleLength,
  portableShareName,
  type ShareCandidate,
  type ShareDraft,
  type SharePart,
  type ShareSource,
  selectedCandidates,
} from '../../../common/sharing/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { fieldsOf, isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import type { LibraryPayload } from '../outbox/payloads.ts'
import { type ServiceRecord, type ShareCall, shareKey } from '../share-call.ts'
import { Captures, checkAgainst } from './captures.ts'

const { maxEntries, maxFileBytes, maxTotalBytes } = folderShareLimits

/** A paper has a number in the older library, and a text id on the literature page. */
const objectsSchema = v.pipe(
  v.array(
    v.union([
      v.object({ kind: v.picklist(['cloud_file', 'cloud_folder', 'literature']), id: v.custom<string>(isHex32) }),
      v.object({
        kind: v.picklist(['asset', 'placement', 'folder', 'literature']),
        id: integerFrom(1),
      }),
    ]),
  ),
  v.minLength(1),
  v.maxLength(maxEntries),
  v.check(objects => areDistinct(objects.map(({ kind, id }) => `${kind}:${id}`))),
)

const invalidSource = () => new DesktopError('SHARE_SOURCE_INVALID', '资源分享来源暂不可用，请重新选择。')

/** Papers, and files and folders of the drive. The service describes them, and later copies them itself. */
export class LibraryShareSources {
  /**
   * The objects are kept beside the source because preparation has to send the same request again.
   */
  private readonly captures: Captures<{ objects: LibraryObject[] }>

  constructor(clock: Clock) {
    this.captures = new Captures(clock)
  }

  async source(given: unknown, call: ShareCall): Promise<{ source: ShareSource }> {
    const parsed = v.safeParse(objectsSchema, given)
    if (!parsed.success) throw invalidSource()
    const objects = parsed.output
    // The source gets an id of its own, and a fresh id serves as the request key, so opening the
    // dialog twice makes two separate requests.
    const source = await describe(objects, `library-source-${newId()}`, newId(), call)
    // Only a single file qualifies. For a folder, a paper or several objects, the papers in the
    // answer stay listed.
    const isOneFile =
      objects.length === 1 && objects.every(({ kind }) => ['asset', 'placement', 'cloud_file'].includes(kind))
    return this.captures.keep(call, isOneFile ? withoutPapers(source) : source, { objects })
  }

  async prepare(draft: ShareDraft, call: ShareCall): Promise<LibraryPayload> {
    const capture = this.captures.find(call, draft)
    if (!capture) throw invalidSource()
    const { source, objects } = capture
    const { title, note, selection } = checkAgainst(source, draft)
    const parts = selectedCandidates(source, selection).flatMap(candidate => candidate.parts)
    // The total is checked here and not when listing, so a source above 1 GiB can still be opened
    // and narrowed down. Folders and papers count as 0: files of 600 and 500 MiB come to 1100 MiB
    // and are refused, with or without a paper.
    if (parts.reduce((sum, part) => sum + (part.kind === 'file' ? part.bytes : 0), 0) > maxTotalBytes) {
      throw new DesktopError('SHARE_TOO_LARGE', '分享原件合计超过 1 GiB，请减少选择。')
    }
    // Keyed by the draft, so preparing the same draft again repeats the same key. Only the
    // revision of this second answer is used.
    const { revision } = await describe(objects, source.id, draft.id, call)
    if (revision !== source.revision) throw new DesktopError('SHARE_SOURCE_CHANGED', '资源版本已变化，请重新打开分享。')
    return {
      schema_version: 'vrd.library-objects/v1',
      objects,
      revision,
      entry_ids: selection.map(({ id }) => id),
      title,
      note,
    }
  }
}

async function describe(
  objects: LibraryObject[],
  sourceId: string,
  keyId: string,
  call: ShareCall,
): Promise<ShareSource> {
  return librarySourceFromServer(await call.post('snapshots/library-source', shareKey(keyId), { objects }), sourceId)
}

/** The service also lists the paper that a file belongs to, which whoever chose the file hasn't asked for. */
function withoutPapers(source: ShareSource): ShareSource {
  // An unavailable candidate has no parts, so its kind is undefined here and it stays in the list
  // with its reason.
  const candidates = source.candidates.filter(({ parts }) => parts[0]?.kind !== 'literature')
  const first = candidates[0]?.parts[0]
  // If the first candidate left is a folder or unavailable, or none is left, the title and the
  // attachment flag stay as they were.
  if (first?.kind !== 'file') return { ...source, candidates }
  const title = cutText(first.name, maxShareTitleLength)
  // The old title may be that of the paper just removed. A paper and its one file thus become a
  // single attachment titled with the file's name. The revision is untouched, as preparation
  // compares it with the service's own.
  return { ...source, candidates, title, singleFileAttachment: candidates.length === 1 }
}

function librarySourceFromServer({ schema_version, revision, entries }: ServiceRecord, id: string): ShareSource {
  // An empty list is refused like one that is too long.
  const isListed = Array.isArray(entries) && isIntegerBetween(entries.length, 1, maxEntries)
  if (schema_version !== 'vrd.library-source/v1' || !isSha256(revision) || !isListed) throw invalidSource()
  const candidates = entries.map((entry, order) => candidateOf(fieldsOf(entry), order))
  // Selections and the payload refer to candidates by id, so a repeated id would be ambiguous.
  if (!areDistinct(candidates.map(candidate => candidate.id))) throw invalidSource()
  // A paper has a title, while a file or folder has a name. The first available candidate gives
  // the source its title.
  const { title, name } = fieldsOf(candidates.find(candidate => !candidate.unavailable)?.parts[0])
  return {
    kind: 'library_objects',
    id,
    revision,
    title: cutText(String(title ?? name ?? ''), maxShareTitleLength) || '资源分享',
    candidates,
    scopeNotice: '题录及所选原件',
    singleFileAttachment: false,
  }
}

function candidateOf(entry: ServiceRecord, order: number): ShareCandidate {
  const { id, revision, kind, unavailable, path } = entry
  const isKnownKind = kind === 'file' || kind === 'directory' || kind === 'literature'
  // One malformed entry refuses the whole source; it isn't skipped.
  if (!isServiceId('entry', id) || !isSha256(revision) || !isKnownKind) throw invalidSource()
  const candidate = { id, revision, order, atomic: true }
  // Decided before the fields of each kind are read, so an unavailable entry needs no
  // bibliography, size or digest.
  if (unavailable) {
    if (!isTextBetween(unavailable, 1, 500)) throw invalidSource()
    return {
      ...candidate,
      author: typeof path === 'string' ? cutText(path, 1024) : '不可用条目',
      unavailable,
      parts: [],
    }
  }
  if (kind === 'literature') return { ...candidate, author: '文献', parts: [paperPart(entry, revision)] }
  if (typeof path !== 'string') throw invalidSource()
  // Called only because it throws on a path that can't be shared; the candidate keeps the path as
  // the service gave it.
  portableShareName(path)
  return { ...candidate, author: path, relativePath: path, parts: [treePart(entry, revision, lastSegment(path))] }
}

function paperPart({ bibliography, full_text }: ServiceRecord, revision: string): SharePart {
  const { title, authors, year } = checkBibliography(bibliography)
  // Anything but a literal true, such as 1 or "true", counts as no full text.
  const fullText = full_text === true
  return { id: 'content', revision, kind: 'literature', title, authors, ...(year !== null && { year }), fullText }
}

function treePart({ kind, size_bytes, content_sha256 }: ServiceRecord, revision: string, name: string): SharePart {
  // A folder is given 0 bytes whatever size the service states, and its digest isn't looked at.
  if (kind === 'directory') return { id: 'content', revision, kind: 'folder', name, fileCount: 0, bytes: 0 }
  // The digest must be well formed but isn't passed on; the part carries the entry's revision
  // instead.
  if (!isIntegerBetween(size_bytes, 0, maxFileBytes) || !isSha256(content_sha256)) throw invalidSource()
  return { id: 'content', revision, kind: 'file', name, bytes: size_bytes }
}
