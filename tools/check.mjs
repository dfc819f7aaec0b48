// npm run check: types, walls, lint, format, and files, exports and packages that nobody uses.

import { readFileSync } from 'node:fs'
import { findImports, listSources } from './checks/sources.mjs'
import { findBreaches } from './checks/walls.mjs'
import { runPackage } from './run.mjs'

function checkWalls() {
  const breaches = listSources().flatMap(file => findBreaches(file, findImports(file, readFileSync(file, 'utf8'))))
  for (const breach of breaches) console.error(breach)
  return breaches.length === 0
}

const results = [
  runPackage('tsc', '--build'),
  checkWalls(),
  runPackage('biome', 'check', '--error-on-warnings'),
  runPackage('knip', '--no-progress'),
]
process.exit(results.every(Boolean) ? 0 : 1)
