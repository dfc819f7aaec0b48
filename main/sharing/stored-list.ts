import { isSettled } from '../../common/sharing/index.ts'
import type { DraftStore } from '../sessions/index.ts'
import type { ShareCall } from './share-call.ts'

export type ShareDrafts = Pick<DraftStore, 'action'>

const retentionMs = 30 * 86_400_000

interface Dated {
  status: string
  createdAt: string
}

/** What is settled is listed for 30 days. */
export const hasAgedOut = (entry: Dated, now: number) =>
  isSettled(entry) && now - Date.parse(entry.createdAt) > retentionMs

/**
 * The entries that stay when one is added. In a full list the oldest settled ones go before their time, so that only
 * what the user can still finish or cancel stands in the way. Returns nothing if that isn't enough.
 */
export function makeRoom<Entry extends Dated>(
  entries: readonly Entry[],
  now: number,
  isFull: (kept: readonly Entry[]) => boolean,
): Entry[] | undefined {
  const kept = entries.filter(entry => !hasAgedOut(entry, now))
  while (isFull(kept)) {
    const oldest = kept.findIndex(isSettled)
    if (oldest < 0) return undefined
    kept.splice(oldest, 1)
  }
  return kept
}

/**
 * One list of the drafts store, with one writer at a time. Every open conversation asks for the shares every few
 * seconds, so what was last read or written is kept. Its entries are replaced, never changed in place.
 */
export class StoredList<Entry> {
  private known: { signIn: string; entries: readonly Entry[] } | undefined

  constructor(
    private readonly drafts: ShareDrafts,
    private readonly key: string,
    private readonly parse: (stored: unknown) => Entry[],
  ) {}

  read(call: ShareCall): Promise<readonly Entry[]> {
    return call.guard(async () => {
      if (this.known?.signIn === call.signIn) return this.known.entries
      const entries = this.parse((await this.drafts.action({ kind: 'read', key: this.key }, true)) ?? [])
      this.known = { signIn: call.signIn, entries }
      return entries
    })
  }

  write(call: ShareCall, entries: readonly Entry[]): Promise<void> {
    return call.guard(async () => {
      try {
        await this.drafts.action({ kind: 'write', key: this.key, value: entries }, true)
        this.known = { signIn: call.signIn, entries }
      } catch (error) {
        // The file may have been replaced all the same.
        this.known = undefined
        throw error
      }
    })
  }
}
