import { existsSync } from 'node:fs'
import { mkdir, readFile, readlink, symlink, unlink, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import type { Workshop } from './workshop.ts'

// What makes a tree of unpacked packages run from any folder.

const libraryFolders = [
  'usr/lib/x86_64-linux-gnu/openblas-pthread',
  'usr/lib/x86_64-linux-gnu',
  'lib/x86_64-linux-gnu',
  'usr/lib',
]

export async function editFile(path: string, change: (text: string) => string): Promise<void> {
  await writeFile(path, change(await readFile(path, 'utf8')))
}

/** Every link becomes relative, and those that then lead nowhere go. */
export async function mendLinks(workshop: Workshop, root: string): Promise<void> {
  const links = (await workshop.run('find', root, '-type', 'l', '-print0')).split('\0').slice(0, -1)
  for (const link of links) {
    const target = await readlink(link)
    await unlink(link)
    const place = target.startsWith('/') ? join(root, target) : resolve(dirname(link), target)
    await symlink(relative(dirname(link), place) || '.', link)
  }
  for (const link of links) if (!existsSync(link)) await unlink(link)
}

/** A script one folder below the top. In its body, `$root` is the tree of packages. */
export async function writeLauncher(path: string, body: string): Promise<void> {
  const text = `#!/bin/sh
root=$(cd -P "\${0%/*}/../root" && pwd) || exit
export LD_LIBRARY_PATH="${libraryFolders.map(folder => `$root/${folder}`).join(':')}"
${body}
`
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, text, { mode: 0o755 })
}
