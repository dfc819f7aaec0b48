// npm start: the application with its local services.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout } from 'node:timers/promises'
import { logApplication, logFile } from './launch/application-log.mjs'
import { lacksDisplay, startLaunchEnvironment } from './launch/launch-environment.mjs'
import { applicationOptions } from './launch/node-options.mjs'
import { prepare } from './setup/prepare.mjs'

/**
 * Written when the window opens, so that a later start can watch an application that isn't its own
 * child.
 */
const pidFile = '.local/application.pid'

await prepare({
  targets: ['main', 'renderer', 'runtime', 'automation', 'legal', 'services', 'cloud-host'],
  virtualDesktop: lacksDisplay,
})

const { env, servicesEnded, close } = await startLaunchEnvironment()
const application = spawn(process.execPath, [...applicationOptions, 'out/main/main.js', ...process.argv.slice(2)], {
  env,
})
/**
 * The phase in this object changes as output lines arrive, and is read after the exit to choose
 * what to tell.
 */
const run = logApplication(application, () => {
  writeFileSync(pidFile, String(application.pid))
  console.log(`Application's log  ${logFile}`)
  console.log('\nThe window is open. To quit, press Ctrl+Q in it, or Ctrl+C here.')
})
// While the application runs, the signal goes to it and its exit leads on to the cleanup below.
// Once it has exited, this tool may still be waiting for the services, and stopping them ends that
// wait.
process.on('SIGTERM', () => (application.exitCode === null ? application.kill() : close()))
const [code, signal] = await once(application, 'exit')
// Its last words may still be on their way, but a child that it left behind must not hold this tool up.
await Promise.race([once(application, 'close'), setTimeout(200)])

if (run.phase === 'running-already') await serveRunningApplication()
else if (code !== 0) reportFailure()
await close()
// The code is null when a signal ended the application, which then counts as failure 1.
process.exit(code ?? 1)

async function serveRunningApplication() {
  console.log('\nVirelo Desktop is running already, and was asked to show its window.')
  // Nothing was started here that would have to be kept alive.
  if (!servicesEnded) return
  console.log('Its services are back, and stay until it ends or you press Ctrl+C here.')
  await Promise.race([servicesEnded, untilApplicationEnds()])
}

async function untilApplicationEnds() {
  // Of an application that was started in another way the end can't be seen.
  if (!isApplicationRunning()) return servicesEnded
  while (isApplicationRunning()) await setTimeout(500)
}

function isApplicationRunning() {
  try {
    // Signal 0 only asks whether the process exists. A missing process or file throws, and counts
    // as not running.
    return process.kill(Number(readFileSync(pidFile, 'utf8')), 0)
  } catch {
    return false
  }
}

function reportFailure() {
  // After a recognised startup failure the reason is already on the terminal, but in this phase
  // nothing has been shown yet.
  if (run.phase === 'starting') console.error(run.lastLines.join('\n'))
  console.error(`The application ended with ${signal ?? `code ${code}`}. Its log is ${logFile}`)
}
