import { build } from 'vite'
import { buildInfo } from './application.mjs'
import { sharedConfig } from './bundle.mjs'
import { copyNativePackages, nativePackages } from './runtime/native-packages.mjs'

/** The program of a cloud computer. It sees nothing of this clone but its own folder, so all packages go into that. */
export async function buildCloudHost(outDir) {
  const shared = sharedConfig({})
  await build({
    ...shared,
    define: { ...shared.define, HOST_VERSION: JSON.stringify(buildInfo().version) },
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ssr: 'main/cloud-host/main.ts',
      outDir,
      target: 'node20',
      rolldownOptions: {
        external: nativePackages,
        output: {
          format: 'cjs',
          dynamicImportInCjs: false,
          entryFileNames: '[name].cjs',
          chunkFileNames: '[name].cjs',
        },
      },
    },
  })
  copyNativePackages(outDir)
}
