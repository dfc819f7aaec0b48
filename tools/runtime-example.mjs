// npm run runtime-example: takes the built runtime through one whole task, with a scripted model.

import { resolve } from 'node:path'
import { importTypeScript } from './import-typescript.mjs'
import { prepare } from './setup/prepare.mjs'

await prepare({ targets: ['runtime'] })
const { showWholeTask } = await importTypeScript('tests/support/runtime/example.ts')
await showWholeTask(resolve('out/runtime-example'))
