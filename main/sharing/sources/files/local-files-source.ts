/*
 * Turns a chosen file or folder into a share source, and later into a payload of staged chunks.
 * Listing walks the tree, hashes its files and keeps the result as a capture, which preparation
 * must find again. Stamps and digests in that capture are what later walks and reads are compared
 * with, so a difference stops the share. Preparation therefore walks both before and after it
 * stages the chosen files.
 */
import * as v from 'valibot'
import type { AttachmentReference, DraftFile } from '../../../../common/drafts/index.ts'
import { invalidInput } from '../../../../common/errors/index.ts'
import {
  type FileShareTarget,
  maxShareTitleLength,
  type ShareCandidate,
  type ShareDraft,
  type SharePart,
  type ShareSource,
} from '../../../../common/sharing/index.ts'
import { type Clock, newId } from '../../../../lib/pure/clock.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'
import { lastSegment } from '../../../../lib/pure/text/last-segment.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import type { LocalFilesPayload } from '../../outbox/payloads.ts'
import type { ShareCall } from '../../share-call.ts'
import { Captures, checkAgainst, sourceRevision } from '../captures.ts'
import { redactedWording } from '../redact-local-paths.ts'
import { checkLocalFilesEntries } from './local-entries.ts'
import { asChange, readWalkedFile } from './read-walked-file.ts'
import { sourceChanged, unreadable, type WalkContext, type Walked, type WalkedItem, walk } from './walk.ts'

export type Stage = (file: DraftFile) => Promise<AttachmentReference>

const targetSchema = v.object({ projectId: v.string(), path: v.string(), hidden: v.boolean() })

const isFile = ({ entry, unavailable }: WalkedItem) => entry.kind === 'file' && !unavailable
/**
 * The slash keeps siblings apart: d/a holds d/a/x but not d/ab.
 */
const holds = (folder: WalkedItem, item: WalkedItem) => item.entry.path.startsWith(`${folder.entry.path}/`)

/** A file or a folder of a project. What is frozen is byte for byte what the dialog listed, or nothing is. */
export class LocalFilesSource {
  private readonly captures: Captures<{ target: FileShareTarget; walked: Walked }>

  constructor(
    private readonly projectFiles: WalkContext['projectFiles'],
    clock: Clock,
  ) {
    this.captures = new Captures(clock)
  }

  async source(given: unknown, call: ShareCall): Promise<{ source: ShareSource }> {
    const parsed = v.safeParse(targetSchema, given)
    if (!parsed.success) throw invalidInput('请选择文件或目录。')
    const target = parsed.output
    const context = { projectFiles: this.projectFiles, target, check: call.check }
    const walked = await walk(context)
    for (const item of walked.items.filter(isFile)) {
      try {
        // The digest is written into the walked entry itself, where the capture keeps it for the
        // comparison in stageFile.
        item.entry.content_sha256 = await readWalkedFile(context, walked.root, item).catch(asChange)
      } catch (error) {
        // A folder lists also what nobody may read, and shares the rest. A file that was chosen alone fails.
        if (item === walked.items[0] || !hasErrorCode(error, 'EACCES', 'EPERM')) throw error
        // The item keeps its stamp, and requireUnchanged doesn't look at this field, so the mark
        // doesn't count as a change.
        item.unavailable = unreadable
      }
    }
    // Hashing takes time. A second walk catches files that were added, or altered after their own
    // read had ended.
    await requireUnchanged(context, walked)
    // Unavailable items are left out, since a file without a digest would fail the whole check.
    checkLocalFilesEntries(walked.items.filter(item => !item.unavailable).map(({ entry }) => entry))
    return this.captures.keep(call, sourceOf(walked.items, target), { target, walked })
  }

  async prepare(draft: ShareDraft, call: ShareCall, stage: Stage): Promise<LocalFilesPayload> {
    const capture = this.captures.find(call, draft)
    if (!capture) throw sourceChanged()
    const { source, target, walked } = capture
    const checked = checkAgainst(source, draft)
    const context = { projectFiles: this.projectFiles, target, check: call.check }
    await requireUnchanged(context, walked)
    const chosen = walked.items.filter(({ entry }) => checked.selection.some(({ id }) => id === entry.id))
    // Adds the folders above each chosen leaf, because the entry check wants parents present.
    // Choosing only d/sub/a takes d, d/sub and d/sub/a, but not d/b. Filtering the walked list
    // keeps folders ahead of what they hold.
    const taken = walked.items.filter(item => chosen.some(leaf => leaf === item || holds(item, leaf)))
    const entries = taken.map(({ entry }) => entry)
    checkLocalFilesEntries(entries)
    const files: LocalFilesPayload['files'] = []
    for (const item of taken.filter(isFile)) {
      files.push({ id: item.entry.id, chunks: await stageFile(context, walked.root, item, stage) })
    }
    // Each read proves only its own file; this walk proves that the tree as a whole stayed the
    // same while it was staged.
    await requireUnchanged(context, walked)
    return { schema_version: 'vrd.local-files-snapshot/v1', ...redactedWording(checked), entries, files }
  }
}

async function requireUnchanged(context: WalkContext, before: Walked): Promise<void> {
  // Digests are left out, as a fresh walk has none. Walks sort the names in a folder, so an
  // unchanged tree gives the same string.
  const outline = ({ root, items }: Walked) => JSON.stringify([root, items.map(item => [item.projectPath, item.stamp])])
  if (outline(await walk(context).catch(asChange)) !== outline(before)) throw sourceChanged()
  context.check()
}

async function stageFile(
  context: WalkContext,
  root: string,
  item: WalkedItem,
  stage: Stage,
): Promise<AttachmentReference[]> {
  const name = lastSegment(item.entry.path)
  const chunks: AttachmentReference[] = []
  async function take(bytes: Uint8Array): Promise<void> {
    context.check()
    // The next read reuses this buffer, so it must wait until the stage is done with the bytes.
    // Waiting also keeps the chunks in file order.
    chunks.push(await stage({ name, type: 'application/octet-stream', bytes }))
  }
  const digest = await readWalkedFile(context, root, item, take).catch(asChange)
  // Compared even though the stamps matched, so the staged bytes are tied to the digest that goes
  // into the payload.
  if (digest !== item.entry.content_sha256) throw sourceChanged()
  return chunks
}

function sourceOf(items: WalkedItem[], { hidden }: FileShareTarget): ShareSource {
  // A folder becomes a candidate only when the walk found nothing in it. One that holds just
  // unavailable items is not a leaf and isn't offered as empty.
  const leaves = items.filter(item => !items.some(other => holds(item, other)))
  return {
    kind: 'local_files',
    id: newId(),
    revision: sourceRevision(items),
    title: cutText(items[0]?.entry.path ?? '', maxShareTitleLength),
    singleFileAttachment: items.length === 1 && items.every(isFile),
    scopeNotice: hidden ? '包含隐藏项' : '不包含隐藏项',
    candidates: leaves.map(candidateOf),
  }
}

function candidateOf(item: WalkedItem, order: number): ShareCandidate {
  const { id, path, kind, size_bytes } = item.entry
  const identity = { id, revision: sourceRevision(item) }
  const candidate = { ...identity, order, atomic: true }
  // With no parts there is nothing to send, so the path stands in the author's place to tell which
  // item the reason belongs to.
  if (item.unavailable) return { ...candidate, author: path, unavailable: item.unavailable, parts: [] }
  const named = { ...identity, name: lastSegment(path), bytes: size_bytes }
  // Only empty folders get this far as folders, hence the file count of 0.
  const part: SharePart = kind === 'file' ? { ...named, kind } : { ...named, kind: 'folder', fileCount: 0 }
  return { ...candidate, author: kind === 'file' ? '文件' : '空文件夹', relativePath: path, parts: [part] }
}
