import { newId } from '../../../../lib/pure/clock.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { type ComposerNode, nodeNames, referencedClientIds } from '../document/composer-document.ts'

export const maxAttachments = 30

/** Of a picture, and of any file that shares its message with something else. */
export const maxComposedFileBytes = 20 * MiB

export interface DraftAttachment {
  clientId: string
  kind: 'image' | 'file'
  file: File
  /** Empty for an ordinary file. */
  previewUrl: string
  status: 'ready' | 'failed'
  error?: string
}

/** By `clientId`, in the order in which they were added. */
export type DraftAttachments = ReadonlyMap<string, DraftAttachment>

/** The file as it is now: the one on the disk may be changed, moved or deleted before the message is sent. */
export async function copyOf(file: File): Promise<File> {
  const content = await file.arrayBuffer().catch(cause => {
    throw new Error(`附件“${file.name}”读取失败，请重新添加。`, { cause })
  })
  return new File([content], file.name, { type: file.type })
}

export function previewUrlOf(file: File, kind: unknown): string {
  return kind === 'file' ? '' : URL.createObjectURL(file)
}

export function releasePreviews(holders: Iterable<object>): void {
  for (const holder of holders) {
    if ('previewUrl' in holder && holder.previewUrl) URL.revokeObjectURL(String(holder.previewUrl))
  }
}

export function newAttachment(file: File, kind: DraftAttachment['kind']): DraftAttachment {
  return { clientId: newId(), kind, file, previewUrl: previewUrlOf(file, kind), status: 'ready' }
}

export function nodeFor({ kind, clientId }: DraftAttachment): ComposerNode {
  return { type: nodeNames[kind], attrs: { clientId } }
}

/** Without those whose node was deleted, which are kept only for an undo. */
export function referencedAttachments(document: ComposerNode, attachments: DraftAttachments): DraftAttachments {
  const referenced = new Set(referencedClientIds(document))
  return new Map([...attachments].filter(([clientId]) => referenced.has(clientId)))
}
