/*
 * Adds lines to a draft that name a local file or a path on the cloud drive. Cloud references are
 * checked against a schema first, and an invalid one throws before the text is touched. Both kinds
 * then go through `appendLineOnce`.
 */
import * as v from 'valibot'
import { invalidInput } from '../errors/index.ts'

const cloudFileReferenceSchema = v.object({
  nodeId: v.pipe(v.string(), v.regex(/^[0-9a-f]{32}$/)),
  kind: v.picklist(['file', 'folder']),
  path: v.pipe(v.string(), v.minLength(1), v.maxLength(4096), v.excludes('\0')),
})

export type CloudFileReference = v.InferOutput<typeof cloudFileReferenceSchema>

/** Says into whose draft a file of the cloud drive goes. */
export interface FileDraftNavigation {
  /** The account's. */
  revision: number
  /** Null for the home page, which adds the line itself. */
  sessionId: string | null
  reference: CloudFileReference
}

export function isCloudFileReference(value: unknown): value is CloudFileReference {
  return v.is(cloudFileReferenceSchema, value)
}

export function appendLocalFileReference(text: string, path: string): string {
  // `JSON.stringify` escapes quotes and line breaks, so the reference stays on one line, which the
  // search for duplicates relies on.
  return appendLineOnce(text, `本地文件引用：${JSON.stringify(path)}`)
}

export function appendCloudPathReference(text: string, reference: CloudFileReference): string {
  if (!isCloudFileReference(reference)) throw invalidInput('云盘文件路径无效，请刷新文件列表后重试。')
  return appendLineOnce(text, `云盘路径：${JSON.stringify(reference.path)}`)
}

function appendLineOnce(text: string, line: string): string {
  // Only a whole equal line counts as present, not the same words at the end of another line.
  if (text.split('\n').includes(line)) return text
  return text === '' || text.endsWith('\n') ? `${text}${line}\n` : `${text}\n${line}\n`
}
