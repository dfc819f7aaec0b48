// npm start: the application with its local services.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { prepare } from './prepare.mjs'
import { lacksDisplay, startSurroundings } from './surroundings.mjs'

await prepare({ targets: ['main', 'renderer', 'runtime', 'legal', 'services'], virtualDesktop: lacksDisplay })

const { env, close } = await startSurroundings()
const application = spawn(process.execPath, ['out/main/main.js', ...process.argv.slice(2)], { env, stdio: 'inherit' })
process.on('SIGTERM', () => application.kill())
const [code] = await once(application, 'exit')
await close()
process.exit(code ?? 1)
