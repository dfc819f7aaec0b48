import { stickerPart } from '../../stickers/sticker-pack.ts'
import { type MessagePart, partsOf, type SendUnit, type UnitSender } from './send-unit.ts'

export const interruptedMessage = '上次发送未完成，请确认后重试。'

/** The send in progress. The input is cleared by then, so what the user wrote lives only here. */
export interface ComposerBatch {
  batchId: string
  /** Several only in a draft of an earlier version. */
  units: SendUnit[]
  /** The first unit that isn't known to be sent. */
  nextIndex: number
  /** Empty while sending. */
  error: string
  send: UnitSender
  immediateSticker?: boolean
}

export function partsOfBatch(batch: Pick<ComposerBatch, 'units'> | null | undefined): MessagePart[] {
  return batch?.units.flatMap(partsOf) ?? []
}

export function immediateStickerUnit(stickerId: string, batchId: string, accountRevision: number): SendUnit {
  const part: MessagePart = { kind: 'sticker', unitId: `${batchId}:sticker`, index: 0, sticker: stickerPart(stickerId) }
  return { kind: 'composition', unitId: batchId, index: 0, accountRevision, parts: [part] }
}

/** Nobody knows whether its current unit arrived, so it waits for the user. */
export function restoredBatch(
  stored: Omit<ComposerBatch, 'send'>,
  accountRevision: number,
  send: UnitSender,
): ComposerBatch {
  const units = stored.units.map(unit => ({ ...unit, accountRevision }))
  return { ...stored, units, send, error: interruptedMessage }
}

/** A plain text or a sticker is over too soon for a bar. */
export function showsBatchBar({ error, immediateSticker, units }: ComposerBatch): boolean {
  return error !== '' || (!immediateSticker && (units.length > 1 || units.some(unit => unit.kind === 'composition')))
}
