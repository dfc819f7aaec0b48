import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { promisify } from 'node:util'

const topFolder = 'virelo-desktop'

// The link is resolved first, so that a running version stays in its own folder when an update turns it.
const launcher = '#!/bin/sh\nexec "$(readlink -f "$(dirname "$(readlink -f "$0")")/current")/start" "$@"\n'

const tar = (...args) => promisify(execFile)('tar', args)

/** Packs a program's folder as a whole installation of that version, and returns the archive's path. */
export async function packInstallation(program, version, outFolder) {
  const archive = resolve(outFolder, `${topFolder}-${version}-linux-x64.tar.gz`)
  const frame = await mkdtemp(join(dirname(program), 'frame-'))
  const root = join(frame, topFolder)
  const place = join(root, 'versions', version)
  await mkdir(dirname(place), { recursive: true })
  await mkdir(outFolder, { recursive: true })
  await writeFile(join(root, topFolder), launcher, { mode: 0o755 })
  await symlink(`versions/${version}`, join(root, 'current'))
  // Lent, since copying it would take as long as packing it.
  await rename(program, place)
  try {
    await tar('--create', '--gzip', '--owner=0', '--group=0', '--file', archive, '--directory', frame, topFolder)
  } finally {
    await rename(place, program)
    await rm(frame, { recursive: true })
  }
  return archive
}

/** Does what a user does with the archive. Returns the installation's folder. */
export async function unpackInstallation(archive, folder) {
  await mkdir(folder, { recursive: true })
  await tar('--extract', '--file', archive, '--directory', folder)
  return resolve(folder, topFolder)
}
