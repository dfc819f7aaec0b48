import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { writeManifest } from '../../../tools/build/runtime/manifest.mjs'
import type { RuntimeTarget } from './runtime-distribution.ts'
import { runtimeLayout } from './runtime-layout.ts'

/** A small folder that passes, with the manifest that the build would write for it. */
export async function aRuntimeFolder(entryProgram = '#!/bin/sh'): Promise<RuntimeTarget> {
  const { platform, arch } = process
  const folder = await temporaryFolder()
  const { entry, requiredFiles } = runtimeLayout(platform)
  // By code units `LICENSE` would come first; the manifest's order is that of the English alphabet.
  for (const path of [...requiredFiles, 'LICENSE', 'runtime-resources/bwrap']) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), path === entry ? entryProgram : path, { mode: 0o755 })
  }
  writeManifest(folder)
  return { folder, platform, arch }
}
