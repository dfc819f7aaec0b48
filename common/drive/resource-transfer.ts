import type { BusinessReply } from '../account/index.ts'

/** The steps by which the window hands a file to the main process, which uploads it to the resource library. */
export type ResourceTransferStep =
  | { kind: 'begin'; name: string; size: number; folderId: number | null }
  | { kind: 'chunk'; token: string; offset: number; bytes: Uint8Array }
  | { kind: 'upload' | 'cancel'; token: string }

export type ResourceTransferRequest = ResourceTransferStep & { revision: number }

export type UploadReply = Pick<BusinessReply, 'status' | 'contentType' | 'bytes'>

export interface ResourceTransferAnswers {
  begin: { token: string }
  chunk: { received: number }
  upload: { reply: UploadReply }
  cancel: Record<string, never>
}
