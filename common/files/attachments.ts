import { MiB } from '../../lib/pure/sizes.ts'

/** For one message. */
export const attachmentLimits = { count: 8, fileBytes: 20 * MiB, totalBytes: 40 * MiB } as const

export interface AttachmentInput {
  name: string
  bytes: Uint8Array
}

/** A copy of the user's file in the account's attachment folder. */
export interface StagedAttachment {
  id: string
  name: string
  size: number
  kind: 'image' | 'file'
  /** Only of an image, and left out where the record is kept for the history. */
  dataURL?: string
}

/** A file, other than an image, that went out with a message. */
export interface MessageAttachment {
  id: string
  name: string
  kind: 'file'
  /** Unknown when the record was read back from the message's text and the copy is gone. */
  size?: number
  /** The copy is missing, a link or too large. Absent until somebody has looked. */
  unavailable?: boolean
}

export interface MessageImage {
  /** The copy's file name, or the SHA-256 of an inline image. */
  id?: string
  name: string
  /** Absent when the image was unreadable, and in the navigation index. */
  dataURL?: string
  /** Numbers a thread's images of one name, from 1, in the order of their capture. */
  imageVersion?: number
}

/** So that no file of several goes missing unnoticed. */
export function namingLeftOut(reason: string, names: readonly string[]): string {
  return `${reason}（未添加：${names.join('、')}）`
}
