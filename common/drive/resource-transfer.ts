/*
 * Types the requests that upload a file in steps or act on a resource, and the answer to each
 * kind. The token that `begin` answers with ties the later `chunk`, `upload` and `cancel` steps to
 * it.
 */
import type { BusinessReply } from '../account/index.ts'

/** The steps by which the window hands a file to the main process, which uploads it to the resource library. */
export type ResourceTransferStep =
  | { kind: 'begin'; name: string; size: number; folderId: number | null }
  | { kind: 'chunk'; token: string; offset: number; bytes: Uint8Array }
  | { kind: 'upload' | 'cancel'; token: string }

export type CitationFormat = 'gbt' | 'apa' | 'mla' | 'bibtex' | 'ris'

type ResourceAction =
  | { kind: 'citation'; format: CitationFormat; text: string; name: string }
  | { kind: 'download'; id: number; token?: string }
  | { kind: 'preview' | 'office'; id: number }
  | { kind: 'progress'; token: string }

/**
 * The revision is added to each member of the union, so narrowing by `kind` still works.
 */
export type ResourceTransferRequest = (ResourceTransferStep | ResourceAction) & { revision: number }

export type UploadReply = Pick<BusinessReply, 'status' | 'contentType' | 'bytes'>

/**
 * Keyed by the `kind` of the request, so a new kind needs its entry here too.
 */
export interface ResourceTransferAnswers {
  begin: { token: string }
  chunk: { received: number }
  upload: { reply: UploadReply }
  cancel: Record<string, never>
  citation: { saved: boolean }
  download: { saved: boolean }
  preview: { allowed: boolean }
  office: { pdf: Uint8Array }
  progress: { received: number; total: number }
}
