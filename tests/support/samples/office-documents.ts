/*
 * Fetches two packages through a `Workshop`, unpacks both into one folder and returns the sample
 * documents found there as buffers. They are picked by the end of their path and keyed by file
 * name alone, so two matches with the same name would become one.
 */
import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { Workshop } from '../../../services/downloads/packing/workshop.ts'

const wanted = /(doc_examples\/example\.(docx|pptx)|extdata\/deaths\.xlsx?)$/

/** Documents that Word, PowerPoint and Excel wrote, from two of Debian's packages, by their names. */
export async function fetchOfficeDocuments(folder: string): Promise<Record<string, Buffer>> {
  const workshop = new Workshop(folder, new AbortController().signal)
  const root = join(folder, 'unpacked')
  for (const name of ['r-cran-officer', 'r-cran-readxl']) {
    await workshop.run('dpkg-deb', '-x', await workshop.fetchPackage(name), root)
  }
  const paths = (await readdir(root, { recursive: true })).filter(path => wanted.test(path))
  return Object.fromEntries(
    await Promise.all(paths.map(async path => [basename(path), await readFile(join(root, path))])),
  )
}
