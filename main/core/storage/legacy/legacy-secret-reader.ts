import { DesktopError } from '../../../../common/errors/index.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { Timers } from '../../../../lib/waiting/timers.ts'
import type { LegacySecrets } from '../../../../shell/index.ts'

const hintAfterMs = 1_500
const timeoutMs = 30_000

const failures = {
  unavailable: ['SECURE_STORAGE_UNAVAILABLE', '系统暂时无法访问旧版数据。请重新打开应用恢复。'],
  'decrypt-failed': ['SECURE_STORAGE_DECRYPT_FAILED', '旧版数据未能解密。原数据仍保留，请重新打开应用恢复。'],
  unknown: ['SECURE_STORAGE_READ_FAILED', '旧版数据读取未完成。原数据仍保留，请重新打开应用恢复。'],
  'no-text': ['SECURE_STORAGE_READ_FAILED', '旧版数据读取未完成。原数据仍保留。'],
  timeout: ['SECURE_STORAGE_TIMEOUT', '系统仍在读取旧版数据，原数据仍保留。'],
} as const

function legacyReadError(failure: keyof typeof failures, cause?: unknown): DesktopError {
  const [code, message] = failures[failure]
  return new DesktopError(code, message, undefined, { cause })
}

export function isLegacyReadError(error: unknown, failure: keyof typeof failures): boolean {
  return error instanceof DesktopError && error.code === failures[failure][0]
}

/**
 * Reads what earlier versions sealed with the system's secret store. The store may hold its answer back for as long as
 * it asks the user for permission, and can't be interrupted. So a request outlives its time-out, and the next read of
 * the same bytes joins it instead of raising a second prompt.
 */
export class LegacySecretReader {
  private readonly pending = new Map<string, Promise<string>>()
  private timedOut: Promise<string> | undefined

  constructor(
    private readonly secrets: LegacySecrets,
    private readonly stopSignal: AbortSignal,
  ) {
    stopSignal.addEventListener('abort', () => {
      this.pending.clear()
      this.timedOut = undefined
    })
  }

  async read(bytes: Uint8Array, onSlow: () => void): Promise<string> {
    this.stopSignal.throwIfAborted()
    const digest = sha256Hex(bytes)
    const request = this.pending.get(digest) ?? this.ask(bytes)
    this.pending.set(digest, request)
    try {
      const text = await raceLegacyRead(request, onSlow, this.stopSignal)
      this.forget(digest, request)
      return text
    } catch (error) {
      if (isLegacyReadError(error, 'timeout')) this.timedOut = request
      else this.forget(digest, request)
      throw error
    }
  }

  /** Whether the last read that timed out succeeds in the end; nothing when none has timed out. */
  completion(): Promise<boolean> | undefined {
    return this.timedOut?.then(
      () => true,
      () => false,
    )
  }

  private async ask(bytes: Uint8Array): Promise<string> {
    const answer = await this.secrets.decrypt(bytes).catch(cause => {
      throw legacyReadError('unknown', cause)
    })
    if ('failure' in answer) throw legacyReadError(answer.failure)
    if (typeof answer.text !== 'string') throw legacyReadError('no-text')
    return answer.text
  }

  private forget(digest: string, request: Promise<string>): void {
    if (this.pending.get(digest) === request) this.pending.delete(digest)
    if (this.timedOut === request) this.timedOut = undefined
  }
}

async function raceLegacyRead(request: Promise<string>, onSlow: () => void, signal: AbortSignal): Promise<string> {
  const timers = new Timers()
  const ended = new AbortController()
  const interruption = new Promise<never>((_, reject) => {
    timers.after(hintAfterMs, onSlow)
    timers.after(timeoutMs, () => reject(legacyReadError('timeout')))
    signal.addEventListener('abort', () => reject(signal.reason), { signal: ended.signal })
  })
  try {
    return await Promise.race([request, interruption])
  } finally {
    timers.close()
    ended.abort()
  }
}
