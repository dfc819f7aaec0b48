import { basename } from 'node:path'
import { pathToFileURL } from 'node:url'

/** Node 20 runs no TypeScript, so a tool that needs some has it bundled first. */
export async function importTypeScript(entry) {
  const { bundleForNode } = await import('./build/bundle.mjs')
  return import(pathToFileURL(await bundleForNode(entry, `out/tools/${basename(entry, '.ts')}`)))
}
