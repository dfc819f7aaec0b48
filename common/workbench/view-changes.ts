import { fieldsOf } from '../../lib/pure/records.ts'
import { applyPatch, diffValue, type ValuePatch } from '../../lib/pure/wire/value-patch.ts'

/** How a `WorkbenchView` crosses the bridge: as what has changed since the last one that its reader was sent. */
interface ViewChanges {
  /** Counts a reader's views from 1. The first is made from nothing. */
  serial: number
  patch?: ValuePatch
}

/** The main process's half. There is one window, so it remembers one reader. */
export class ViewSender {
  private last: { readerId?: string; serial: number; view?: unknown } = { serial: 0 }

  /** A `HomeView` goes whole, and so does everything for a caller that names no reader. */
  pack(result: object, readerId: unknown): object {
    if (typeof readerId !== 'string' || !('hasMoreHistory' in result)) return result
    const { serial, view } = this.last.readerId === readerId ? this.last : { serial: 0, view: undefined }
    const patch = diffValue(view, result)
    this.last = { readerId, serial: serial + 1, view: applyPatch(view, patch) }
    return { viewChanges: { serial: serial + 1, patch } satisfies ViewChanges }
  }
}

/** The page's half. A reloaded page has a new one, and with it a new id. */
export class ViewReader {
  private serial = 0
  private view: unknown

  constructor(readonly id: string) {}

  /** Returns nothing when an earlier view never arrived. The reader is of no use from then on. */
  unpack(packed: unknown): unknown {
    const changes = fieldsOf(packed).viewChanges as ViewChanges | undefined
    if (!changes) return packed
    if (changes.serial !== 1 && changes.serial !== this.serial + 1) return undefined
    this.view = applyPatch(this.view, changes.patch)
    this.serial = changes.serial
    return this.view
  }
}
