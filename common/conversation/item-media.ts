import type { MessageImage, PreviewFile } from '../files/index.ts'

export interface InspectImageRequest {
  sessionId: string
  itemId: string
  /** When the item stands in a sub-agent's conversation. */
  agentThreadId?: string
}

/** The picture of an `imageView` item, as the agent saw it. */
export interface InspectedImage extends PreviewFile {
  kind: 'image'
  size: number
  dataURL: string
  imageVersion?: MessageImage['imageVersion']
}

export interface PreviewAttachmentRequest {
  sessionId: string
  itemId: string
  attachmentId: string
}
