/*
 * Decides whether a folder of automation programs may be used, and returns the paths to start them
 * by. The manifest is compared with the lock and the machine first, which is cheap; then the
 * folder is walked and digested, and the result must equal the manifest's list. The listing
 * function is exported, so a manifest can be made with the same order and fields that the
 * comparison expects.
 */
import { constants } from 'node:fs'
import { access, readlink, realpath } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { digestFile } from '../../../../lib/files/digest-file.ts'
import { readFileBounded } from '../../../../lib/files/read-bounded.ts'
import { isInside, type WalkedEntry, walkInside } from '../../../../lib/files/walk-inside.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { shellVersion } from '../../../../shell/index.ts'
import { playwrightResourceLock as lock } from './resource-lock.ts'

const manifestName = 'manifest.json'
const lockedVersions = ['mcp', 'playwright', 'node', 'chromium', 'chromiumRevision', 'shell'] as const

/** Absolute paths. */
export interface Bundle {
  node: string
  entry: string
}

/**
 * A link is recorded by its text, a regular file by its size and digest.
 */
type BundleFile = { path: string; size: number; sha256: string } | { path: string; link: string }

/** Fails unless the folder holds exactly what its manifest lists, in the versions of the lock. */
export async function verifyPlaywrightBundle(
  folder: string,
  { platform, arch }: { platform: string; arch: string } = process,
): Promise<Bundle> {
  const target = lock.targets[`${platform}-${arch}`]
  if (!target) throw new Error('Unsupported Playwright resource platform')
  const manifest = await readManifest(folder)
  // Strict comparison, so a field that the manifest lacks counts as a difference.
  if (lockedVersions.some(name => manifest[name] !== lock[name]))
    throw new Error('Playwright version differs from lock')
  const { nodeSha256, browserSha256 } = target
  const source = { formatVersion: lock.formatVersion, shell: shellVersion, platform, arch, nodeSha256, browserSha256 }
  if (Object.entries(source).some(([name, value]) => manifest[name] !== value)) {
    throw new Error('Playwright platform or source mismatch')
  }

  const files = await listBundleFiles(folder)
  // Compares text, so the order of the files and of their fields matters as well as their values.
  if (JSON.stringify(files) !== JSON.stringify(manifest.files)) {
    throw new Error('Playwright resources differ from manifest')
  }
  const programs = [target.nodeExecutable, target.browserExecutable]
  // A link in the place of a program or of the entry doesn't count, even if it leads to a regular
  // file.
  const isRegular = (path: string) => files.some(file => file.path === path && 'sha256' in file)
  if (![...programs, lock.entry].every(isRegular)) throw new Error('Missing Playwright entrypoint')
  if (platform !== 'win32') await Promise.all(programs.map(path => access(join(folder, path), constants.X_OK)))
  return { node: join(folder, target.nodeExecutable), entry: join(folder, lock.entry) }
}

export async function listBundleFiles(folder: string): Promise<BundleFile[]> {
  // Links are resolved to real paths below, so the root must be one too; otherwise a folder
  // reached through a link would make its inner links seem to lead out.
  const root = await realpath(folder)
  const files: BundleFile[] = []
  for await (const entry of walkInside(root)) {
    if (!entry.dirent.isDirectory() && entry.relativePath !== manifestName) files.push(await describe(root, entry))
  }
  // The fixed locale keeps the order independent of the walk and of the machine's language.
  return files.sort((a, b) => a.path.localeCompare(b.path, 'en'))
}

async function describe(root: string, { path, relativePath, dirent }: WalkedEntry): Promise<BundleFile> {
  if (dirent.isFile()) return { path: relativePath, ...(await digestFile(path)) }
  if (!dirent.isSymbolicLink()) throw new Error('Unsupported Playwright resource type')
  const link = await readlink(path)
  // An absolute link is refused even if it leads inside. One that leads nowhere makes `realpath`
  // reject.
  if (isAbsolute(link) || !isInside(root, await realpath(path))) {
    throw new Error('Playwright resource link escapes bundle')
  }
  return { path: relativePath, link }
}

async function readManifest(folder: string): Promise<Record<string, unknown>> {
  try {
    return fieldsOf(JSON.parse(String(await readFileBounded(join(folder, manifestName), 2 * MiB))))
  } catch (cause) {
    throw new Error('Invalid Playwright manifest', { cause })
  }
}
