/*
 * Downloads a component's descriptor as text or its package as a file, and publishes the progress
 * on the status board. Both ways go through `withRetries`, which sets one deadline around
 * everything, while `repeat` runs the attempts inside it. A file is hashed as it arrives in a
 * partial file, and takes its final name only once size and digest agree. `attempt` stays readable
 * afterwards, for the record of a failure.
 */
import { createHash } from 'node:crypto'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { DesktopError } from '../../../common/errors/index.ts'
import { download, saveBody } from '../../../lib/download.ts'
import { readBounded, TooLargeError } from '../../../lib/files/read-bounded.ts'
import { withDeadline } from '../../../lib/waiting/with-deadline.ts'
import type { ExpectedFile } from '../disk.ts'
import type { StatusBoard } from '../status-board.ts'
import { isRetryableDownloadError, refusedDownload } from './download-failures.ts'
import type { ComponentWording } from './wording.ts'

export interface DownloaderDependencies {
  wording: ComponentWording
  board: StatusBoard
  /** How long nothing may arrive, over all attempts and the waits between them. */
  downloadTimeoutMs: number
  retryDelayMs?: number
}

const mostAttempts = 3
/**
 * Chunks can arrive far more often than anyone can read a status, so those within 150 ms of the
 * last report are only counted.
 */
const progressIntervalMs = 150

/** Fetches with up to three attempts, each from the first byte, and tells the status how it goes. */
export class ComponentDownloader {
  /** The attempt that runs, or that ran last. */
  attempt = 0

  constructor(private readonly dependencies: DownloaderDependencies) {}

  /**
   * The deadline is not restarted by arriving data here: the text has to be complete within one
   * period, retries included.
   */
  fetchText(url: string, limitBytes: number, signal: AbortSignal): Promise<string> {
    return this.withRetries(url, signal, body => readBounded(body, limitBytes).then(String))
  }

  /** The file appears at `path` only when it is the expected one. */
  async fetchFile(expected: ExpectedFile & { url: string }, path: string, signal: AbortSignal): Promise<void> {
    const partial = `${path}.partial`
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    await this.withRetries(expected.url, signal, async (body, restartDeadline) => {
      try {
        // `receive` throws unless the digest matches, so the rename is reached only with the
        // expected content.
        await this.receive(body, partial, expected, restartDeadline)
        await rename(partial, path)
      } finally {
        // After a failure this clears the way for the next attempt. After the rename there is
        // nothing left to remove, which `force` allows.
        await rm(partial, { force: true })
      }
    })
    // The last chunks may have fallen within the interval, so the full size is published at the
    // end.
    this.dependencies.board.publish({ downloaded: expected.bytes })
  }

  private async receive(
    body: AsyncIterable<Uint8Array>,
    path: string,
    expected: ExpectedFile,
    onArrival: () => void,
  ): Promise<void> {
    const { board, wording } = this.dependencies
    const hash = createHash('sha256')
    let publishedAt = performance.now()
    const onChunk = (chunk: Uint8Array, downloaded: number) => {
      onArrival()
      hash.update(chunk)
      if (performance.now() - publishedAt <= progressIntervalMs) return
      publishedAt = performance.now()
      board.publish({ downloaded })
    }
    // A body longer than expected is cut off at the limit. A shorter one gets through here and
    // fails at the digest below.
    await saveBody(body, path, { limitBytes: expected.bytes, onChunk }).catch(error => {
      throw error instanceof TooLargeError ? new DesktopError(`${wording.prefix}_CHECKSUM`, wording.tooLong) : error
    })
    if (hash.digest('hex') !== expected.sha256)
      throw new DesktopError(`${wording.prefix}_CHECKSUM`, wording.wrongDigest)
  }

  private withRetries<T>(
    url: string,
    stop: AbortSignal,
    read: (body: AsyncIterable<Uint8Array>, restartDeadline: () => void) => Promise<T>,
  ) {
    const { wording, downloadTimeoutMs } = this.dependencies
    return withDeadline({ timeoutMs: downloadTimeoutMs, signals: [stop] }, async (signal, restartDeadline) => {
      const attempt = () =>
        download(url, { signal }, ({ status, body }) => {
          // Thrown within the attempt, so `repeat` decides whether this refusal is worth another
          // try.
          if (status !== 200 || !body) throw refusedDownload(status, wording)
          return read(body, restartDeadline)
        })
      try {
        return await this.repeat(attempt, signal)
      } catch (error) {
        // An abort can surface as whatever error the interrupted step throws. The signal's reason
        // tells what really ended it, the deadline or the stop.
        throw signal.aborted ? signal.reason : error
      }
    })
  }

  private async repeat<T>(attempt: () => Promise<T>, signal: AbortSignal): Promise<T> {
    const { wording, board, retryDelayMs = 1000 } = this.dependencies
    // With the default delay, the second attempt follows after 1000 ms and the third after another
    // 2000 ms. A third failure throws without a wait.
    for (this.attempt = 1; ; this.attempt++) {
      // Every attempt starts from the first byte, so the count goes back to 0. This also replaces
      // the message about retrying.
      board.publish({ phase: 'downloading', message: wording.downloading, downloaded: 0 })
      try {
        return await attempt()
      } catch (cause) {
        // An aborted signal ends the loop even if the error itself could be retried.
        if (signal.aborted || !isRetryableDownloadError(cause)) throw cause
        if (this.attempt === mostAttempts) {
          throw new DesktopError(`${wording.prefix}_NETWORK`, wording.triedThrice, undefined, { cause })
        }
      }
      board.publish({ message: wording.retrying(this.attempt + 1) })
      await sleep(retryDelayMs * this.attempt, undefined, { signal })
    }
  }
}
