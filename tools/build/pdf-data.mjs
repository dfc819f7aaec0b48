import { cp } from 'node:fs/promises'
import { join } from 'node:path'

const folders = ['cmaps', 'standard_fonts', 'wasm', 'iccs']

/** The PDF viewer fetches character maps, fonts and decoders by name, so no import brings them along. */
export async function copyPdfData(outDir) {
  for (const name of folders) {
    await cp(join('node_modules/pdfjs-dist', name), join(outDir, 'pdf', name), { recursive: true })
  }
}
