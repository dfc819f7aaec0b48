import { extname } from 'node:path'

/** Returns the document as a PDF. */
export type ConvertOffice = (name: string, bytes: Uint8Array) => Promise<Uint8Array>

const officeExtensions = new Set([
  '.doc',
  '.docx',
  '.docm',
  '.dot',
  '.dotx',
  '.rtf',
  '.odt',
  '.ott',
  '.ppt',
  '.pptx',
  '.pptm',
  '.pps',
  '.ppsx',
  '.odp',
  '.pot',
  '.potx',
  '.xls',
  '.xlsx',
  '.xlsm',
  '.ods',
  '.xlsb',
])

/** Such as `DOCX`, or nothing for a file that is shown without being converted. */
export function officeFormatOf(name: string): string | undefined {
  const extension = extname(name).toLowerCase()
  return officeExtensions.has(extension) ? extension.slice(1).toUpperCase() : undefined
}
