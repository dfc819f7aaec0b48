import { createReadStream } from 'node:fs'
import { rename, writeFile } from 'node:fs/promises'
import { replaceChosenFile } from './replace-chosen-file.ts'

/** Moves a finished download to where the user wants it, which may be another disk. There it leaves the original. */
export async function moveToChosenFile(taken: string, path: string): Promise<void> {
  await rename(taken, path).catch(() =>
    replaceChosenFile(path, {
      prefix: '.vrd-download-',
      mode: 0o666,
      write: file => writeFile(file, createReadStream(taken)),
    }),
  )
}
