import type { DraftStore } from '../sessions/index.ts'
import type { ShareCall } from './share-call.ts'

export type ShareDrafts = Pick<DraftStore, 'action'>

const retentionMs = 30 * 86_400_000

export const isSettled = ({ status }: { status: string }) => status === 'completed' || status === 'cancelled'

/** What is settled is listed for 30 days. */
export const hasAgedOut = (entry: { status: string; createdAt: string }, now: number) =>
  isSettled(entry) && now - Date.parse(entry.createdAt) > retentionMs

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
