// npm run colleague: a second window with data of its own, against the services that `npm start` runs.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { logApplication } from './launch/application-log.mjs'
import { lacksDisplay } from './launch/launch-environment.mjs'
import { areOursRunning } from './launch/local-services.mjs'
import { applicationOptions } from './launch/node-options.mjs'
import { fail } from './run.mjs'

const logFile = resolve('.local/colleague.log')

// Nothing is built here: that would replace the files of the application that is running.
if (!(await areOursRunning())) fail('The local services are not running. Run `npm start` first, in another terminal.')
if (lacksDisplay) fail('There is no screen. Set DISPLAY to the one that `npm start` has named.')

// These secrets are for the services alone: the application starts commands that a model has written.
const { VIRELO_MODEL_KEY, VIRELO_TRIAL_PASSWORD, ...inherited } = process.env
const env = { ...inherited, VRD_TEST_USER_DATA: resolve('.local/colleague') }
const application = spawn(process.execPath, [...applicationOptions, 'out/main/main.js', '--second-window'], { env })
const announce = () => console.log("The colleague's window is open. Sign in as 13800000099 with the trial password.")
const run = logApplication(application, announce, logFile)
// Ctrl+C reaches the application too, and this tool ends after it.
process.on('SIGINT', () => {}).on('SIGTERM', () => application.kill())
const [code, signal] = await once(application, 'exit')

if (run.phase === 'running-already') console.log("The colleague's window is open already.")
else if (code !== 0) console.error(`The application ended with ${signal ?? `code ${code}`}. Its log is ${logFile}`)
process.exit(code ?? 1)
