/*
 * Checks what comes from outside before a library transfer relies on it: citation and upload
 * requests from the window, and the service's answer about an asset. Each check returns typed data
 * or throws, with invalid input for a request and `RESOURCE_CONTRACT` for an answer. The remaining
 * helpers look at file names alone.
 */
import * as v from 'valibot'
import type { CitationFormat } from '../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { isDeviceName } from '../../../lib/pure/text/device-name.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'

export interface Asset {
  id: number
  name: string
  sizeBytes: number
}

export const transferLimitBytes = GiB

const citationFileExtensions: Record<CitationFormat, string> = {
  gbt: 'txt',
  apa: 'txt',
  mla: 'txt',
  bibtex: 'bib',
  ris: 'ris',
}

/**
 * The final check needs both fields: `refs.bib` passes with `bibtex` but fails with `ris`. The
 * text limit counts UTF-8 bytes, not characters.
 */
const citationSchema = v.pipe(
  v.object({
    format: v.picklist(Object.keys(citationFileExtensions) as CitationFormat[]),
    text: v.pipe(v.string(), v.maxBytes(MiB)),
    name: v.pipe(v.string(), v.regex(/^[^\x00-\x1f\\/:*?"<>|]{1,120}$/)),
  }),
  v.check(({ format, name }) => name.endsWith(`.${citationFileExtensions[format]}`) && !isDeviceName(name)),
)

/**
 * A size of 0 or of exactly 1 GiB passes, and one byte more fails. `folderId` may be null, but the
 * key must be present.
 */
const uploadSchema = v.object({
  name: v.pipe(v.string(), v.regex(/^[^\x00-\x1f\\/]{1,255}$/)),
  size: v.pipe(integerFrom(0), v.maxValue(transferLimitBytes)),
  folderId: v.nullable(integerFrom(1)),
})

export type AnnouncedUpload = v.InferOutput<typeof uploadSchema>

const assetSchema = v.object({ asset: v.object({ file_name: v.string(), size_bytes: integerFrom(0) }) })

export function checkedCitation(request: unknown): { name: string; text: string } {
  if (!v.is(citationSchema, request)) throw invalidInput('引用文件无效。')
  return request
}

export function checkedUpload(request: unknown): AnnouncedUpload {
  const { success, output } = v.safeParse(uploadSchema, request)
  if (!success) throw invalidInput('文件无效或超过 1 GiB。')
  return output
}

export function checkedAsset(id: number, answer: unknown): Asset {
  if (!v.is(assetSchema, answer)) throw new DesktopError('RESOURCE_CONTRACT', '资源信息无效。')
  return { id, name: answer.asset.file_name, sizeBytes: answer.asset.size_bytes }
}

/** The service's name for an asset may not choose the folder in which the save dialog opens. */
export function proposedFileName(assetName: string): string {
  // A tab within the name becomes `_`, and a name with nothing left becomes `resource`.
  return lastSegment(assetName).replace(/[\x00-\x1f]/g, '_') || 'resource'
}

export function isOfficeFileName(name: string): boolean {
  return /\.(docx?|pptx?|xlsx?|od[tps]|rtf)$/i.test(name)
}
