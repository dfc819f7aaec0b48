// node bare-upload.js: the least that an upload must do, to measure the runner against. It is sent its job.

import { createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { request } from 'undici'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { forEachConcurrently } from '../../../lib/pure/waiting/for-each-concurrently.ts'
import { traceHeaders } from '../../support/services.ts'

/**
 * Arrives as a process message, so it can hold only plain data.
 */
export interface BareJob {
  origin: string
  token: string
  /** One large file, or a folder of small ones. */
  path: string
}

/**
 * One type for all the replies read here. Which fields are really there depends on the path that
 * was called, and nothing checks it.
 */
interface Ticket {
  id: string
  node: { id: string }
  upload_url: string
  items: { ticket: Ticket }[]
}

const partSize = 8 * MiB

/**
 * Without a body, no content type is sent either, since JSON.stringify gives undefined and fetch
 * then sends nothing. Any status outside the 200s throws with the server's text.
 */
async function post({ origin, token }: BareJob, path: string, body?: object): Promise<Ticket> {
  const headers = {
    ...traceHeaders(),
    authorization: `Bearer ${token}`,
    ...(body && { 'content-type': 'application/json' }),
  }
  const reply = await fetch(`${origin}/api/v1/drive/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  if (!reply.ok) throw new Error(`${path}: ${await reply.text()}`)
  return (await reply.json()) as Ticket
}

async function put({ origin }: BareJob, address: string, path: string, start: number, size: number, md5?: string) {
  // Only the path and query of the address are used. The request goes to the job's origin, while
  // the host header keeps the host that the address names.
  const { host, pathname, search } = new URL(address)
  const headers = { host, 'content-length': `${size}`, 'content-md5': md5, 'content-type': 'application/octet-stream' }
  // Below 1 MiB the whole file is read and the start is ignored, so such a call must be for a
  // complete file. Larger pieces are streamed, and the end is inclusive, hence the minus one.
  const body =
    size < MiB ? await readFile(path) : createReadStream(path, { start, end: start + size - 1, highWaterMark: MiB })
  const reply = await request(origin + pathname + search, { method: 'PUT', headers, body })
  // The body is read to its end even though it isn't needed, which frees the connection for the
  // next request.
  await reply.body.dump()
  if (reply.statusCode >= 300) throw new Error(`The store answered ${reply.statusCode}`)
}

/** Of a whole number of parts. */
async function sendLargeFile(job: BareJob, size: number): Promise<void> {
  const whole = createHash('md5')
  const parts: string[] = []
  let part = createHash('md5')
  let read = 0
  for await (const chunk of createReadStream(job.path, { highWaterMark: MiB })) {
    whole.update(chunk)
    part.update(chunk)
    read += chunk.length
    // Chunks of 1 MiB make every eighth one end exactly on a part's boundary. A remainder would
    // get no checksum and never be sent, which is why the size has to be a multiple of 8 MiB.
    if (read % partSize > 0) continue
    parts.push(part.digest('base64'))
    part = createHash('md5')
  }
  const place = { operation_id: randomUUID(), parent_id: null, name: `bare ${basename(job.path)}` }
  const content = { size_bytes: size, content_md5: whole.digest('base64'), part_md5: parts }
  const { node } = await post(job, 'multipart', { ...place, ...content })
  for (const [index, md5] of parts.entries()) {
    // Parts are numbered from 1 but placed from 0: index 1 is part 2 and covers bytes 8,388,608 to
    // 16,777,215.
    const { upload_url } = await post(job, `multipart/${node.id}/parts/${index + 1}`)
    await put(job, upload_url, job.path, index * partSize, partSize, md5)
  }
  await post(job, `multipart/${node.id}/complete`)
}

/**
 * Takes a flat folder, since every entry is treated as a file. All files are announced before the
 * first is prepared.
 */
async function sendFolder(job: BareJob): Promise<void> {
  const folder = await post(job, 'folders', {
    operation_id: randomUUID(),
    parent_id: null,
    name: `bare ${basename(job.path)}`,
  })
  const planned = []
  for (const name of await readdir(job.path)) {
    const { size } = await stat(join(job.path, name))
    // The operation's id is made once for each file and used again when it is prepared.
    planned.push({ name, item: { operation_id: randomUUID(), parent_id: folder.id, size_bytes: size } })
  }
  // 250 files make pages of 100, 100 and 50.
  for (const page of inBatches(planned, 100))
    await post(job, 'transfers/preflight', { items: page.map(({ item }) => item) })
  // Smaller pages than before: 250 files make ten of 24 and one of 10. A page is sent completely
  // before the next is prepared.
  for (const page of inBatches(planned, 24)) {
    const md5Of = async (name: string) =>
      createHash('md5')
        .update(await readFile(join(job.path, name)))
        .digest('base64')
    const items = await Promise.all(
      page.map(async ({ name, item }) => ({ ...item, name, content_md5: await md5Of(name) })),
    )
    const prepared = await post(job, 'transfers/prepare', { items })
    // Three files at a time. The tickets are matched to the files by position, so the reply must
    // keep the order of the request.
    await forEachConcurrently([...items.entries()], 3, async ([index, { name, size_bytes, content_md5 }]) => {
      const { node, upload_url } = (prepared.items[index] as { ticket: Ticket }).ticket
      await put(job, upload_url, join(job.path, name), 0, size_bytes, content_md5)
      await post(job, `uploads/${node.id}/complete`)
    })
  }
}

// Answers with an empty message when the job is done. A failure sends no answer: the rejection
// goes unhandled, which by default ends the process in Node.
process.on('message', async (job: BareJob) => {
  const status = await stat(job.path)
  await (status.isFile() ? sendLargeFile(job, status.size) : sendFolder(job))
  process.send?.({})
})
// Keeps the process from outliving the one that started it.
process.once('disconnect', () => process.exit())
// Tells the parent that jobs can be sent. It comes last, when the listener is in place, so that
// waiting for it keeps the start of Node out of the timing.
process.send?.({})
