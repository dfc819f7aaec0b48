import { copyFileSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { rgPath } from '@vscode/ripgrep'
import { build } from 'vite'
import { sharedConfig } from '../bundle.mjs'
import { descriptor, writeManifest } from './manifest.mjs'
import { copyNativePackages, nativePackages } from './native-packages.mjs'
import { noticeFor, packageFolderOf } from './notice.mjs'

const programs = { 'virelo-runtime': 'runtime/main.ts', 'virelo-code-host': 'runtime/commands/processes/code-host.ts' }

/** The agent runtime as it ships. It is put together aside, so that nobody starts or verifies half of it. */
export async function buildRuntime(folder) {
  const staged = `out/runtime-${process.pid}`
  const bundled = await bundlePrograms(join(staged, 'lib'))
  const copied = copyNativePackages(join(staged, 'lib'))
  for (const name of ['bin', 'divur-path']) mkdirSync(join(staged, name), { recursive: true })
  for (const name of Object.keys(programs)) writeFileSync(join(staged, 'bin', name), launcherOf(name), { mode: 0o755 })
  copyFileSync(rgPath, join(staged, 'divur-path', basename(rgPath)))
  copyFileSync('runtime/LICENSE', join(staged, 'LICENSE'))
  writeFileSync(join(staged, 'NOTICE'), noticeFor([...bundled, ...copied, packageFolderOf(rgPath)]))
  writeFileSync(join(staged, 'divur-package.json'), `${JSON.stringify(descriptor, null, 2)}\n`)
  writeManifest(staged)

  rmSync(folder, { recursive: true, force: true })
  mkdirSync(join(folder, '..'), { recursive: true })
  renameSync(staged, folder)
}

/** Returns the folders of the packages that went into the scripts. */
async function bundlePrograms(outDir) {
  const { output } = await build({
    ...sharedConfig({}),
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ssr: true,
      outDir,
      target: 'node20',
      rolldownOptions: {
        input: programs,
        external: nativePackages,
        // CommonJS starts without Node's module loader, and what is imported late stays unread until then.
        output: {
          format: 'cjs',
          dynamicImportInCjs: false,
          entryFileNames: '[name].cjs',
          chunkFileNames: '[name].cjs',
        },
      },
    },
  })
  return output.flatMap(chunk => chunk.moduleIds ?? []).flatMap(id => packageFolderOf(id) ?? [])
}

/** Launchers name this very Node: the science environment puts its own programs first in `PATH`. */
export const quotedNodePath = `'${process.execPath.replaceAll("'", `'\\''`)}'`

/** There is a runtime for each open session. In a long one, Node would let the garbage of its young objects fill 48 MB. */
const nodeOptions = '--max-semi-space-size=2'

/** Windows would need native programs here; without them the desktop reports the runtime as missing. */
function launcherOf(name) {
  return `#!/bin/sh\nexec ${quotedNodePath} ${nodeOptions} "\${0%/*}/../lib/${name}.cjs" "$@"\n`
}
