/*
 * Decides whether a runtime folder matches its own manifest and the runtime that this desktop
 * expects. The manifest is parsed first, then the files are digested and compared with its list,
 * and last come the required files, the executables and the entry program. The first mismatch
 * throws, and `readRuntimeStatus` turns that into a log line and a general message. Nothing is
 * remembered, so each call reads the files again.
 */
import { constants } from 'node:fs'
import { access, lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import type { RuntimeStatus } from '../../../common/runtime-status.ts'
import { digestFile } from '../../../lib/files/digest-file.ts'
import { type WalkedEntry, walkInside } from '../../../lib/files/walk-inside.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { logEvent } from '../log.ts'
import { runtimeDescriptor, runtimeLayout } from './runtime-layout.ts'

export interface RuntimeTarget {
  folder: string
  platform: NodeJS.Platform
  arch: string
}

const manifestName = 'manifest.json'

/** Never fails: the user is told to reinstall, and the log says what was wrong. */
export async function readRuntimeStatus(target: RuntimeTarget): Promise<RuntimeStatus> {
  try {
    const manifest = await verifyRuntimeDistribution(target)
    const { version, runtimeVersion, protocolVersion, runtimeCommit, buildId, sourceCommit } = manifest
    const identity = { version, runtimeVersion, protocolVersion, runtimeCommit, buildId, sourceCommit }
    return { available: true, verified: true, ...identity, message: '运行时及辅助程序完整性检查通过。' }
  } catch (error) {
    logEvent('runtime-verification-failed', { reason: String(error) })
    return { available: false, verified: false, message: '智能体执行服务缺失或校验失败，请重新安装最新版本。' }
  }
}

async function verifyRuntimeDistribution(target: RuntimeTarget) {
  const layout = runtimeLayout(target.platform)
  const manifest = await readManifest(target)
  const files = await describeFiles(target.folder)
  // Compared as text, so the order of the files and of the keys within each one counts as much as
  // the values.
  if (JSON.stringify(files) !== JSON.stringify(manifest.files)) throw new Error('The files differ from the manifest')

  const find = (path: string) => files.find(file => file.path === path)
  // A manifest written for an incomplete folder would agree with it, so the layout has its own
  // say.
  const missing = layout.requiredFiles.find(path => !find(path))
  if (missing) throw new Error(`${missing} is missing`)
  // Optional programs that are absent drop out here; the required ones are known to be there.
  for (const path of layout.executables.filter(find)) await requireExecutable(join(target.folder, path))
  const entry = find(layout.entry)
  if (entry?.sha256 !== manifest.sha256 || entry.size !== manifest.size) throw new Error('The entry program differs')
  return manifest
}

async function readManifest({ folder, platform, arch }: RuntimeTarget) {
  const { displayName, runtimeVersion, protocolVersion } = runtimeDescriptor
  // These values are handed on to the status and compared with nothing.
  const passedOn = lenient(v.string())
  const schema = v.object({
    formatVersion: v.literal(4),
    sourceKind: v.literal('local-source'),
    platform: v.literal(platform),
    arch: v.literal(arch),
    binary: v.literal(runtimeLayout(platform).entry),
    version: v.literal(`${displayName} ${runtimeVersion}`),
    runtimeVersion: v.literal(runtimeVersion),
    protocolVersion: v.literal(protocolVersion),
    files: v.array(v.unknown()),
    sha256: v.string(),
    size: v.number(),
    runtimeCommit: passedOn,
    buildId: passedOn,
    sourceCommit: passedOn,
  })
  const path = join(folder, manifestName)
  // `lstat` doesn't follow links, so even a link to a valid manifest is refused.
  if (!(await lstat(path)).isFile()) throw new Error(`${manifestName} is no regular file`)
  return v.parse(schema, JSON.parse(await readFile(path, 'utf8')))
}

async function describeFiles(folder: string) {
  const entries: WalkedEntry[] = []
  for await (const entry of walkInside(folder)) {
    // The manifest can't list its own digest. The whole relative path is compared, so a file of
    // that name in a subfolder is still described.
    if (entry.dirent.isDirectory() || entry.relativePath === manifestName) continue
    if (!entry.dirent.isFile()) throw new Error(`${entry.relativePath} is no regular file`)
    entries.push(entry)
  }
  const files = await Promise.all(
    entries.map(async entry => ({ path: entry.relativePath, ...(await digestFile(entry.path)) })),
  )
  // The locale is fixed so that the order doesn't depend on the user's system:
  // `divur-package.json` comes before `LICENSE`, which code units would reverse.
  return files.sort((a, b) => a.path.localeCompare(b.path, 'en'))
}

async function requireExecutable(path: string): Promise<void> {
  // 0o644 & 0o111 is 0 and fails here. 0o700 passes, but `access` still refuses it when the file
  // belongs to another ordinary user.
  if (((await lstat(path)).mode & 0o111) === 0) throw new Error(`${path} is not executable`)
  await access(path, constants.X_OK)
}
