/*
 * Keeps the window's preferences in memory and in one JSON file. Until load has read the file, the
 * defaults apply. Updates go one by one through a queue that checks, writes and only then changes
 * the value in memory.
 */
import { readFile } from 'node:fs/promises'
import * as v from 'valibot'
import type { WindowPreferencesRecord } from '../../../common/presence.ts'
import { keepUnreadableCopy } from '../../../lib/files/keep-unreadable-copy.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

/**
 * What may be written is narrower than what may be read: no "quit", and no fallback for the hint.
 */
const preferencesSchema = v.object({ closeAction: v.literal('background'), backgroundHintSeen: v.boolean() })

// Earlier versions could quit on close.
const storedSchema = v.object({
  closeAction: v.picklist(['background', 'quit']),
  backgroundHintSeen: v.fallback(v.boolean(), false),
})

export class WindowPreferences {
  private readonly queue = new SerialQueue()
  private value: WindowPreferencesRecord = { closeAction: 'background', backgroundHintSeen: false }
  private lastWrite: Promise<unknown> = Promise.resolve()
  private unreadable = false

  constructor(private readonly path: string) {}

  async load(): Promise<WindowPreferencesRecord> {
    const text = await unlessMissing(readFile(this.path, 'utf8'))
    const stored = v.safeParse(storedSchema, parseJson(text ?? ''))
    if (stored.success) this.value = { ...stored.output, closeAction: 'background' }
    // A missing file leaves nothing to keep, so only text that was read and not understood sets
    // this.
    this.unreadable = text !== undefined && !stored.success
    return this.snapshot()
  }

  snapshot(): WindowPreferencesRecord {
    return { ...this.value }
  }

  update(patch: Partial<WindowPreferencesRecord>): Promise<WindowPreferencesRecord> {
    const write = this.queue.run(async () => {
      // Merged inside the queue, so that an update made during another's write builds on its
      // result instead of undoing it.
      const next = { ...this.value, ...patch }
      if (!v.is(preferencesSchema, next)) throw new Error('INVALID_WINDOW_PREFERENCES')
      if (this.unreadable) await keepUnreadableCopy(this.path)
      // Cleared only once the copy exists: if copying fails, the next update tries again.
      this.unreadable = false
      await writeAtomic(this.path, JSON.stringify(next))
      this.value = next
      return this.snapshot()
    })
    this.lastWrite = write
    return write
  }

  /** Fails when the last write did. */
  async flush(): Promise<void> {
    await this.lastWrite
  }
}
