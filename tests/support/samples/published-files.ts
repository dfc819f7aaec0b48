import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'

const packageFolder = '/usr/share/doc/python-biopython-doc'

/** A file that nobody here wrote, from Debian's `python-biopython-doc`, which packs the larger ones. */
export function publishedFile(relativePath: string): Buffer {
  const path = join(packageFolder, relativePath)
  return existsSync(path) ? readFileSync(path) : gunzipSync(readFileSync(`${path}.gz`))
}
