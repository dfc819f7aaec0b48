import { open } from 'node:fs/promises'
import { fetchWithoutRedirects } from './fetch-without-redirects.ts'
import { TooLargeError } from './files/read-bounded.ts'

interface DownloadOptions {
  signal: AbortSignal
  headers?: Record<string, string>
}

/** A GET without credentials, redirects or a time limit of its own. Its connection ends when `read` does. */
export async function download<T>(url: string, options: DownloadOptions, read: (response: Response) => Promise<T>) {
  const { Agent } = await import('undici')
  // A host may have to make the file before it can answer.
  const agent = new Agent({ headersTimeout: 0, bodyTimeout: 0 })
  try {
    // The platform's `fetch` takes this agent, but its types describe the one of an older release.
    const dispatcher = agent as unknown as RequestInit['dispatcher']
    return await read(await fetchWithoutRedirects(url, { ...options, dispatcher }))
  } finally {
    await agent.destroy()
  }
}

interface SaveOptions {
  limitBytes: number
  /** The size of the file that is continued. Without it the file starts anew. */
  offset?: number
  /** Called after each chunk was written, with the size of the file. */
  onChunk?(chunk: Uint8Array, sizeBytes: number): void
}

/** Writes a body to a private file. What has arrived stays there when this throws. */
export async function saveBody(body: AsyncIterable<Uint8Array>, path: string, options: SaveOptions): Promise<void> {
  const { limitBytes, offset = 0, onChunk } = options
  const file = await open(path, offset > 0 ? 'a' : 'w', 0o600)
  try {
    let sizeBytes = offset
    for await (const chunk of body) {
      sizeBytes += chunk.byteLength
      if (sizeBytes > limitBytes) throw new TooLargeError(limitBytes)
      await file.writeFile(chunk)
      onChunk?.(chunk, sizeBytes)
    }
  } finally {
    await file.close()
  }
}
