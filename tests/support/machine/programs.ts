import { basename } from 'node:path'
import { bundleForNode } from '../../../tools/build/bundle.mjs'

/** Makes a TypeScript file runnable by `node`, for tests that start it as a process or a worker of its own. */
export function bundleProgram(entry: string): Promise<string> {
  return bundleForNode(entry, `out/programs/${basename(entry, '.ts')}-${process.pid}`)
}
