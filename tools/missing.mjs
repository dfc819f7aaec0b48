// npm run missing: what the contract and the lists of start and shutdown name, but nothing stands behind yet.

import { importTypeScript } from './import-typescript.mjs'
import { prepare } from './prepare.mjs'

await prepare({ targets: ['runtime'] })
const { findMissing } = await importTypeScript('tests/support/missing.ts')

for (const { title, all, missing } of await findMissing()) {
  console.log(`\n${title}: ${missing.length} of ${all} missing`)
  for (const name of missing) console.log(`  ${name}`)
}
