/*
 * Loads a URL through the guest's own session, with its cookies and cache, then drains the body
 * from a Chromium stream into one buffer, or throws once it exceeds the caller's limit.
 */
import type { Session } from '../../chromium/session.ts'
import type { FetchedResource } from '../../interface/guests.ts'

const chunkBytes = 256 * 1024

export async function fetchResource(session: Session, url: string, limitBytes: number): Promise<FetchedResource> {
  const { resource } = await session.send('Network.loadNetworkResource', {
    url,
    frameId: session.target?.targetId,
    options: { includeCredentials: true, disableCache: false },
  })
  const { httpStatusCode: status, headers = {}, stream, netErrorName } = resource
  // Without a status no server answered. A 404 has one, so it passes and is returned.
  if (!status) throw new Error(`The resource could not be fetched: ${netErrorName}`)
  const [, type = ''] = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type') ?? []
  // Chromium keeps the body of an error to itself.
  return { status, type, body: stream ? await readStream(session, stream, limitBytes) : new Uint8Array() }
}

async function readStream(session: Session, handle: string, limitBytes: number): Promise<Uint8Array> {
  const chunks: Buffer[] = []
  try {
    // The limit is checked after each piece: at 300 KiB, a second full piece makes 512 KiB, and it
    // throws even at the end.
    for (let size = 0; size <= limitBytes; ) {
      const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: chunkBytes })
      const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8')
      chunks.push(chunk)
      size += chunk.length
      if (eof && size <= limitBytes) return Buffer.concat(chunks)
    }
    throw new Error(`The resource has more than ${limitBytes} bytes`)
  } finally {
    // Runs on success and failure alike, so Chromium can drop the stream.
    session.post('IO.close', { handle })
  }
}
