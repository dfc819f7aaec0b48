import type { SentSticker } from '../../stickers/sticker-pack.ts'

interface Numbered {
  /** Also the idempotency key of its send. */
  unitId: string
  index: number
}

export interface TextPart extends Numbered {
  kind: 'text'
  body: string
  mentionedPrincipalIds: string[]
}

export interface AttachmentPart extends Numbered {
  kind: 'image' | 'file'
  clientId: string
  file: File
  previewUrl: string
}

export type MessagePart = TextPart | AttachmentPart | (Numbered & { kind: 'sticker'; sticker: SentSticker })

/** Texts, stickers and attachments that go out as one message. */
export interface Composition extends Numbered {
  kind: 'composition'
  parts: MessagePart[]
  /** The receipt of each attachment that is on the service already, by its `clientId`. Filled while sending. */
  uploads?: Record<string, string>
  mentionedPrincipalIds?: string[]
}

export type CompiledUnit = TextPart | AttachmentPart | Composition

/** One message to be. */
export type SendUnit = CompiledUnit & { accountRevision: number; replyTo?: string }

/**
 * Resolves when the service has accepted the message. `save` stores the unit as it is, with its upload receipts. The
 * signal aborts when the user discards it.
 */
export type UnitSender = (
  unit: SendUnit,
  key: string,
  save: () => Promise<void>,
  signal: AbortSignal,
) => Promise<unknown>

export function partsOf(unit: CompiledUnit): MessagePart[] {
  return unit.kind === 'composition' ? unit.parts : [unit]
}
