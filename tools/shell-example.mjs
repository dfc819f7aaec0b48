// npm run shell-example: opens the shell's own example.

import { run } from './run.mjs'
import { prepare } from './setup/prepare.mjs'

await prepare({ targets: [] })
const { bundleForNode } = await import('./build/bundle.mjs')
const program = await bundleForNode('shell/example/main.ts', 'out/shell-example/program')
process.exit(run('node', [program, ...process.argv.slice(2)]) ? 0 : 1)
