/*
 * Describes a finished runtime folder in its manifest.json: what the runtime is, and the path,
 * size and SHA-256 of the files in it. The folder is read first and the manifest written last, so
 * the other files have to be in place before writeManifest is called. A file added or changed
 * afterwards wouldn't match the list.
 */
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { buildInfo } from '../application.mjs'

export const descriptor = {
  displayName: 'Virelo Runtime',
  runtimeVersion: '0.1.0-dev.1',
  protocolVersion: 'app-server-v2',
}

/** The desktop compares this list as JSON text, so the order of the entries and of their members matters. */
export function describeFiles(folder) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => !entry.isDirectory())
    .map(entry => describeFile(folder, join(entry.parentPath, entry.name)))
    .sort((a, b) => a.path.localeCompare(b.path, 'en'))
}

export function writeManifest(folder) {
  const files = describeFiles(folder)
  const binary = 'bin/virelo-runtime'
  // The launcher's own hash and size are repeated at the top of the manifest. Without that file in
  // the folder, this line throws.
  const { sha256, size } = files.find(file => file.path === binary)
  const { buildId, sourceCommit } = buildInfo()
  const manifest = {
    formatVersion: 4,
    sourceKind: 'local-source',
    platform: process.platform,
    arch: process.arch,
    binary,
    version: `${descriptor.displayName} ${descriptor.runtimeVersion}`,
    runtimeVersion: descriptor.runtimeVersion,
    protocolVersion: descriptor.protocolVersion,
    runtimeCommit: sourceCommit,
    buildId,
    sourceCommit,
    sha256,
    size,
    files,
  }
  writeFileSync(join(folder, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)
}

function describeFile(folder, path) {
  const bytes = readFileSync(path)
  // With slashes, the path is bin/virelo-runtime on Windows too.
  return {
    path: relative(folder, path).replaceAll(sep, '/'),
    size: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  }
}
