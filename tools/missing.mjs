// npm run missing: what the contract and the lists of steps name but nothing stands behind yet, and the other way
// round, what is exported but only tests use.

import { importTypeScript } from './import-typescript.mjs'
import { prepare } from './prepare.mjs'
import { findTestOnlyExports } from './test-only-exports.mjs'

await prepare({ targets: ['runtime'] })
const { findMissing } = await importTypeScript('tests/support/missing.ts')

for (const { title, all, missing } of await findMissing()) {
  console.log(`\n${title}: ${missing.length} of ${all} missing`)
  for (const name of missing) console.log(`  ${name}`)
}

const exports = findTestOnlyExports()
console.log(`\nExports that only tests use: ${exports.length} (use it, remove it, or mark it /** @public */)`)
for (const line of exports) console.log(`  ${line}`)
