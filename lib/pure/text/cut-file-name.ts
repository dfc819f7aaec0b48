import { cutToUtf8Size } from './utf8-size.ts'

/** Cuts what stands before the extension, since that tells other programs what the file is. */
export function cutFileName(name: string, maxBytes: number): string {
  // A title such as "2. Methods of…" has a dot, but no extension.
  const [extension = ''] = /\.\w{1,16}$/.exec(name) ?? []
  return cutToUtf8Size(name.slice(0, name.length - extension.length), maxBytes - extension.length) + extension
}
