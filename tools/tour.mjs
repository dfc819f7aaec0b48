// npm run tour [-- journey…]: walks the journeys, also the long ones that npm test leaves out, and leaves their pictures in out/tour/.

import { readdirSync, rmSync } from 'node:fs'
import { runPackage } from './run.mjs'
import { prepare } from './setup/prepare.mjs'

await prepare({ virtualDesktop: true })
rmSync('out/tour', { recursive: true, force: true })
process.env.VIRELO_TOUR = '1'
const passed = runPackage('vitest', 'run', '--project=journeys', ...process.argv.slice(2))
const pictures = readdirSync('out/tour', { recursive: true }).filter(name => name.endsWith('.png'))
console.log(`${pictures.length} pictures lie in out/tour/.`)
process.exit(passed ? 0 : 1)
