import { join } from 'node:path'
import { build } from 'vite'
import { readTrustedKeys } from '../signing-key.mjs'
import { sharedConfig } from './bundle.mjs'
import { nativePackages } from './runtime/native-packages.mjs'

const fileName = 'vrd-update-helper.cjs'

/** One script with all its packages, since it outlives the version that it came with. Returns its path. */
export async function buildUpdateHelper(outDir, entry = 'main/updates/helper/main.ts') {
  await build({
    ...sharedConfig({ trustedUpdateKeys: readTrustedKeys() }),
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ssr: entry,
      outDir,
      emptyOutDir: false,
      target: 'node20',
      rolldownOptions: {
        external: nativePackages,
        // An index.ts brings along only what is taken from it.
        treeshake: { moduleSideEffects: id => id.endsWith('/main.ts') || !id.endsWith('.ts') },
        output: { format: 'cjs', codeSplitting: false, entryFileNames: fileName },
      },
    },
  })
  return join(outDir, fileName)
}
