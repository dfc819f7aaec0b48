import { fieldsOf } from '../../lib/pure/records.ts'
import { applyPatch, diffValue, type ValuePatch } from '../../lib/pure/wire/value-patch.ts'

/** How a large view crosses the bridge: as what has changed since the last one that its reader was sent. */
interface ViewChanges {
  readerId: string
  /** Counts a reader's views from 1. The first is made from nothing. */
  serial: number
  patch?: ValuePatch
}

/** The main process's half. There is one window, so it remembers one reader. */
export class ViewSender {
  private last: { readerId?: string; serial: number; view?: unknown } = { serial: 0 }

  /** `idField` tells the entries of the view's lists apart. */
  constructor(private readonly idField = 'id') {}

  /** For a caller that names no reader the view goes whole. */
  pack(view: object, readerId: unknown): object {
    if (typeof readerId !== 'string') return view
    const { serial, view: before } = this.last.readerId === readerId ? this.last : { serial: 0, view: undefined }
    const patch = diffValue(before, view, this.idField)
    this.last = { readerId, serial: serial + 1, view: applyPatch(before, patch) }
    return { viewChanges: { readerId, serial: serial + 1, patch } satisfies ViewChanges }
  }

  /** For a view that nobody has asked for. */
  packForLastReader(view: object): object {
    return this.pack(view, this.last.readerId)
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
    if (changes.readerId !== this.id) return undefined
    if (changes.serial !== 1 && changes.serial !== this.serial + 1) return undefined
    this.view = applyPatch(this.view, changes.patch)
    this.serial = changes.serial
    return this.view
  }
}
