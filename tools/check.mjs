// npm run check: types, walls, lint and format.

import { runPackage } from './run.mjs'

const results = [runPackage('tsc', '--build'), runPackage('biome', 'check', '--error-on-warnings')]
process.exit(results.every(Boolean) ? 0 : 1)
