// npm run check: types, walls, lint, format, and files, exports and packages that nobody uses.

import { runPackage } from './run.mjs'

const results = [
  runPackage('tsc', '--build'),
  runPackage('biome', 'check', '--error-on-warnings'),
  runPackage('knip', '--no-progress'),
]
process.exit(results.every(Boolean) ? 0 : 1)
