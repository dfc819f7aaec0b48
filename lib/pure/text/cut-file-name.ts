import { stemLength } from './stem-length.ts'
import { cutToUtf8Size, utf8Size } from './utf8-size.ts'

/** Cuts what stands before the extension, since that tells other programs what the file is. */
export function cutFileName(name: string, maxBytes: number): string {
  const end = stemLength(name)
  const extension = cutToUtf8Size(name.slice(end), maxBytes - 1)
  return cutToUtf8Size(name.slice(0, end), maxBytes - utf8Size(extension)) + extension
}
