import type { DragTicket } from '../../../common/drive/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import type { PreparedDragFile } from './prepared-file.ts'

export interface DragTicketRecord {
  file: PreparedDragFile
  fence: Fence
  pageId: number
  /** Until then it can start a drag. */
  expiresAt: number
  /** Until then its drag may still be dropped or copied somewhere. */
  leaseUntil: number
}

const validityMs = 12_000
const leaseMs = 10 * 60_000
const mostTickets = 500

export const dragBusy = () => new DesktopError('DRAG_BUSY', '正在准备其他文件，请稍后重试。')

/** The tickets that were given out, each until neither its validity nor its lease runs. */
export class DragTickets {
  private readonly records = new Map<string, DragTicketRecord>()

  constructor(private readonly clock: Clock) {}

  issue(file: PreparedDragFile, fence: Fence, pageId: number): DragTicket {
    const now = this.clock.now()
    for (const [ticket, { expiresAt, leaseUntil }] of this.records) {
      if (Math.max(expiresAt, leaseUntil) <= now) this.records.delete(ticket)
    }
    if (this.records.size >= mostTickets) throw dragBusy()
    const ticket = newId()
    const expiresAt = now + validityMs
    this.records.set(ticket, { file, fence, pageId, expiresAt, leaseUntil: 0 })
    return { ticket, name: file.name, expiresAt }
  }

  readValid(ticket: string, pageId: number): DragTicketRecord {
    const record = this.records.get(ticket)
    if (record?.pageId === pageId && record.expiresAt > this.clock.now()) return record
    throw new DesktopError('DRAG_EXPIRED', '文件需要重新准备，请再拖一次。')
  }

  lease(ticket: string, pageId: number): void {
    this.readValid(ticket, pageId).leaseUntil = this.clock.now() + leaseMs
  }

  leased(): DragTicketRecord[] {
    return [...this.records.values()].filter(({ leaseUntil }) => leaseUntil > this.clock.now())
  }

  /** A lease runs on: the other program may be in the middle of copying. */
  endValidity(isMeant: (record: DragTicketRecord, ticket: string) => boolean): void {
    for (const [ticket, record] of this.records) {
      if (isMeant(record, ticket)) record.expiresAt = 0
    }
  }
}
