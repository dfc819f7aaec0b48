import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, open, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MiB } from '../../lib/pure/sizes.ts'

/** Takes next to no room on the disk, and yet no two of its parts are the same. */
export async function writeSparseFile(path: string, sizeBytes: number): Promise<void> {
  const file = await open(path, 'w')
  await file.truncate(sizeBytes)
  for (let start = 0; start + 20 < sizeBytes; start += 8 * MiB) await file.write(String(start), start)
  await file.close()
}

/** Writes `<folder>/数据` and returns what the drive must hold of it. Its first file is empty, its last is large. */
export async function writeSampleTree(folder: string, files: number, largeBytes: number) {
  const expected: Record<string, string> = { 数据: 'folder' }
  for (let index = 0; index < files; index++) {
    const batch = `数据/批次${index % Math.ceil(files / 50)}`
    const path = `${batch}/样本-${index}.dat`
    if (!expected[batch]) await mkdir(join(folder, batch), { recursive: true })
    if (index < files - 1) await writeFile(join(folder, path), `${index},`.repeat(index % 700))
    else await writeSparseFile(join(folder, path), largeBytes)
    const hash = createHash('md5')
    for await (const chunk of createReadStream(join(folder, path))) hash.update(chunk)
    expected[batch] = 'folder'
    expected[path] = hash.digest('base64')
  }
  return expected
}
