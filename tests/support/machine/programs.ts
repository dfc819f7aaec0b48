import { basename } from 'node:path'
import { bundleForNode } from '../../../tools/build/bundle.mjs'

/** Makes a TypeScript file runnable by `node`, for tests that start a process in order to kill it. */
export function bundleProgram(entry: string): Promise<string> {
  return bundleForNode(entry, `out/programs/${basename(entry, '.ts')}-${process.pid}`)
}
