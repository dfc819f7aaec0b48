// npm run build [target…]

import { prepare } from './setup/prepare.mjs'

const targets = process.argv.slice(2)
await prepare({ targets: targets.length > 0 ? targets : undefined })
