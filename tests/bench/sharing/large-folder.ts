/*
 * Shares a folder at the size limits and sets the times against plain Node.js code doing similar
 * work on the same files. The files are first written and hashed, which gives both the time of a
 * bare read and the digests. Then the share is opened and sent while the main process's memory and
 * thread are watched. Last, the stored bytes are deleted by digest and `sendBare` seals, reads
 * back and posts the same files.
 */
import assert from 'node:assert/strict'
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { folderShareLimits, type ShareRecipient, type ShareSource } from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { Sender } from '../../share-kills/sender.ts'
import type { TestServices } from '../../support/services.ts'
import { durationMs, type Figure } from '../measuring/figure.ts'
import { longestStretchMs } from '../measuring/main-thread.ts'
import { peakGrowthMb } from '../measuring/process-costs.ts'

/**
 * The sizes below give ten files the largest size and split the rest among 89, rounded down so
 * that the total stays within the limit. This holds only while ten of the largest fit into
 * `maxTotalBytes`.
 */
const { maxFileBytes, maxTotalBytes, chunkBytes } = folderShareLimits

/** With their folder they are 100 entries and 1 GiB, and as many as can be have the largest size. */
const sizes = Array.from({ length: 99 }, (_, index) =>
  index < 10 ? maxFileBytes : Math.floor((maxTotalBytes - 10 * maxFileBytes) / 89),
)

/**
 * Yields pieces of at most `chunkBytes`, the last one usually shorter, so that no file has to be
 * in memory whole while it is hashed or sealed.
 */
const chunksOf = (path: string): AsyncIterable<Buffer> => createReadStream(path, { highWaterMark: chunkBytes })

export async function* largeFolder(
  services: TestServices,
  sender: Sender,
  friend: ShareRecipient,
): AsyncIterable<Figure> {
  const { installation, run } = sender.person
  const folder = join(sender.project, 'reads')
  await mkdir(folder)
  const paths = sizes.map((_, index) => join(folder, `${index}.bam`))
  // A random block of 4 KiB is repeated to the file's length. That is cheap to make, yet gives
  // each file its own digest, even among the 89 of equal size. Equal files would share a digest,
  // and the second removal further down would fail.
  for (const [index, path] of paths.entries()) await writeFile(path, Buffer.alloc(sizes[index] ?? 0, randomBytes(4096)))

  const digests: string[] = []
  const bareReadMs = await durationMs(async () => {
    for (const path of paths) digests.push(await digestOf(path))
  })
  const times = { opening: 0, sending: 0, stretch: 0 }
  // Leaves its two times in `times`, because it runs inside two other measurements that return
  // values of their own. Making the draft is in neither time.
  async function share(): Promise<void> {
    const start = performance.now()
    const source: ShareSource = await sender.fileSource('reads')
    times.opening = performance.now() - start
    const draft = await sender.draftOf(source, { recipients: [friend] })
    times.sending = await durationMs(async () =>
      assert.equal((await sender.ask({ kind: 'send', draft })).job.status, 'completed'),
    )
  }
  // One share serves all four figures: the memory is watched around the thread, and the thread
  // around the share.
  const grownMb = await peakGrowthMb(run, async () => {
    times.stretch = await longestStretchMs(installation, run, share)
  })
  // Bytes that the services know already they wouldn't store again.
  for (const digest of digests) await rm(join(services.dataFolder, 'shares', digest))
  const bareSendMs = await durationMs(() => sendBare(services, join(installation.folder, 'bare'), paths, digests))

  // A ratio of two times on the same machine: opening in 3 s after a bare read of 2 s gives 1.5,
  // just within its goal.
  const against = (name: string, value: number, atMost: number) => ({ name, value, unit: 'times', goal: { atMost } })
  yield against('listing 100 entries and 1 GiB, against a bare read with SHA-256', times.opening / bareReadMs, 1.5)
  yield against('sending them, against bare sealing, reading back and posting', times.sending / bareSendMs, 2)
  yield { name: "the main process's growth meanwhile", value: grownMb, unit: 'MB', goal: { atMost: 400 } }
  yield { name: "its thread's longest stretch", value: times.stretch, unit: 'ms', goal: { atMost: 150 } }
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of chunksOf(path)) hash.update(chunk)
  return hash.digest('hex')
}

/** It proves nothing and keeps no record. */
async function sendBare(services: TestServices, store: string, paths: string[], digests: string[]): Promise<void> {
  await mkdir(store)
  const key = randomBytes(32)
  const sealed = []
  for (const path of paths) sealed.push(await seal(path, store, key))
  // Derived from the index alone, so the listing and the later upload arrive at the same id. The
  // files use 0 and up, which leaves -1 for the folder.
  const idOf = (index: number) => `entry_${sha256Hex(String(index)).slice(0, 32)}`
  // Digests, sizes and paths belong together by index, so all three must stay in the same order.
  const files = digests.map((content_sha256, index) => {
    return { id: idOf(index), path: `d/${index}`, kind: 'file', size_bytes: sizes[index], content_sha256 }
  })
  const entries = [{ id: idOf(-1), path: 'd', kind: 'directory', size_bytes: 0, content_sha256: null }, ...files]
  const token = services.tokenFor()
  async function post(path: string, body: unknown, headers = {}): Promise<string> {
    const request = { token, body, headers: { 'idempotency-key': newId(), ...headers } }
    const reply = await services.request(`POST /api/v1/collaboration/snapshots/${path}`, request)
    assert.ok(reply.ok, services.refusals.at(-1))
    // Every reply is parsed, so the uploads have to be answered with JSON too, though only the
    // first call's id is used.
    return JSON.parse(await reply.text()).snapshot_id
  }
  // Has to come before the uploads, as their paths contain the id it returns.
  const id = await post('local-files', { schema_version: 'vrd.local-files-snapshot/v1', title: 'd', note: '', entries })
  for (const [index, chunks] of sealed.entries()) {
    const pieces = []
    for (const { path, nonce, tag } of chunks) {
      pieces.push(
        createDecipheriv('aes-256-gcm', key, nonce)
          .setAuthTag(tag)
          .update(await readFile(path)),
      )
    }
    // The pieces are in the order they were read, and GCM doesn't change their length, so the body
    // is as long as the entry said.
    await post(`${id}/local-files/${idOf(index)}`, new Blob(pieces), { 'content-type': 'application/octet-stream' })
  }
}

async function seal(source: string, store: string, key: Buffer) {
  const chunks = []
  for await (const chunk of chunksOf(source)) {
    const path = join(store, newId())
    // All chunks are sealed with one key, and GCM must not see the same nonce twice under a key,
    // so each chunk draws a new one.
    const nonce = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', key, nonce)
    // With `flush` the write resolves only after the data was flushed to disk, so the yardstick
    // includes that cost.
    await writeFile(path, [cipher.update(chunk), cipher.final()], { flush: true })
    // The tag exists only after `final()`, so it can't be read any earlier.
    chunks.push({ path, nonce, tag: cipher.getAuthTag() })
  }
  return chunks
}
