/*
 * Packs entries into a tar archive held in memory.
 */
import { buffer } from 'node:stream/consumers'
import { type Header, pack } from 'tar-stream'

export type TarEntry = Partial<Header> & { name: string; text?: string | Buffer }

/** Writes whatever it is told to, also what no honest packer would. */
export function makeTar(entries: TarEntry[]): Promise<Buffer> {
  const archive = pack()
  for (const { text = '', ...header } of entries) {
    // An entry's own mode wins over 0755, and its own type over the one guessed from its name and
    // link.
    archive.entry({ mode: 0o755, ...header, type: header.type ?? typeOf(header) }, text)
  }
  // Ends the stream; without it `buffer` would wait for more.
  archive.finalize()
  return buffer(archive as AsyncIterable<Buffer>)
}

function typeOf({ name, linkname }: Pick<TarEntry, 'name' | 'linkname'>): Header['type'] {
  if (linkname !== undefined) return 'symlink'
  return name.endsWith('/') ? 'directory' : 'file'
}
