import { build } from 'vite'
import { sharedConfig } from './bundle.mjs'

export function buildRenderer() {
  return build({
    ...sharedConfig({}),
    root: 'renderer',
    build: {
      outDir: '../out/renderer',
      emptyOutDir: true,
      target: 'chrome150',
      // React packages mark their files "use client", which means nothing without a server.
      rolldownOptions: { checks: { moduleLevelDirective: false } },
    },
  })
}
