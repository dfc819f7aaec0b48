/*
 * Reads the tool names that a thread was registered with out of its rollout file, plain or
 * zstd-compressed. The path is resolved and checked against the home folder, then chunks are
 * streamed, through the decompressor if needed, only until the first line is complete. That line
 * must be the metadata of the very thread asked for, or the read throws.
 */
import { realpath } from 'node:fs/promises'
import { sep } from 'node:path'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KiB, MiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

const firstLineLimitBytes = MiB
const lineFeed = 0x0a

export async function rolloutHasDynamicTool(
  home: string,
  threadId: string,
  path: string | null | undefined,
  name: string,
): Promise<boolean> {
  if (!path) return false
  // A failed read counts as not having the tool, whereas callers of readRolloutMetadata itself get
  // the error.
  return (await readRolloutMetadata(home, threadId, path).catch((): unknown[] => [])).includes(name)
}

/** The names of the dynamic tools that a thread was made with, from the first line of its rollout file. */
export async function readRolloutMetadata(home: string, threadId: string, reportedPath: string): Promise<unknown[]> {
  const [realHome, path] = await Promise.all([realpath(home), resolveRolloutPath(reportedPath)])
  // Both sides are real paths, so links can't hide where the file lies. The separator keeps
  // /a/home2 from passing as inside /a/home.
  if (!path.startsWith(realHome + sep)) throw new Error('History outside account')
  const line = await readRolloutFirstLine(path)
  if (!line) throw new Error('Missing metadata')
  const { type, payload } = fieldsOf(JSON.parse(line.toString()))
  if (type !== 'session_meta' || fieldsOf(payload).id !== threadId) throw new Error('Wrong thread metadata')
  const tools = fieldsOf(payload).dynamic_tools ?? []
  if (!Array.isArray(tools)) throw new Error('Malformed tools')
  return tools.map(tool => fieldsOf(tool).name)
}

/** The file may have been compressed, or unpacked, since its path was reported. */
async function resolveRolloutPath(path: string): Promise<string> {
  const otherForm = path.endsWith('.jsonl.zst') ? path.slice(0, -'.zst'.length) : `${path}.zst`
  return (await unlessMissing(realpath(path))) ?? realpath(otherForm)
}

async function readRolloutFirstLine(path: string): Promise<Buffer | undefined> {
  const file = await openWithoutFollowing(path)
  try {
    // The file handle stays open when the loop stops early, and the finally block closes it.
    const stored = file.createReadStream({ autoClose: false, highWaterMark: 16 * KiB })
    return await firstLineOf(path.endsWith('.zst') ? decompressed(stored) : stored)
  } finally {
    await file.close()
  }
}

async function firstLineOf(chunks: AsyncIterable<Uint8Array>): Promise<Buffer | undefined> {
  let head = Buffer.alloc(0)
  for await (const chunk of chunks) {
    // The second argument cuts the result, so head never grows past the limit and the equality
    // test below is sure to be met.
    head = Buffer.concat([head, chunk], Math.min(head.length + chunk.length, firstLineLimitBytes))
    const end = head.indexOf(lineFeed)
    if (end >= 0) return head.subarray(0, end)
    if (head.length === firstLineLimitBytes) break
  }
  return undefined
}

async function* decompressed(chunks: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
  const { Decompress } = await import('fzstd')
  const ready: Uint8Array[] = []
  const stream = new Decompress(bytes => ready.push(bytes))
  for await (const chunk of chunks) {
    stream.push(chunk)
    // Emptying the array while handing it over keeps a chunk from being yielded twice.
    yield* ready.splice(0)
  }
  stream.push(new Uint8Array(), true)
  yield* ready
}
