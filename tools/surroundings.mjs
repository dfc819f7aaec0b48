import { fork } from 'node:child_process'
import { once } from 'node:events'
import { importTypeScript } from './import-typescript.mjs'
import { fail } from './run.mjs'

const servicesOrigin = 'http://127.0.0.1:47820'

export const lacksDisplay = process.platform === 'linux' && !process.env.DISPLAY

/** Starts what the application needs around it: the local services and, where there is no screen, a virtual one. */
export async function startSurroundings() {
  // Ctrl+C reaches the application too, and this tool ends after it.
  process.on('SIGINT', () => {})
  const services = await startServices()
  // These secrets are for the services alone: the application starts commands that a model has written.
  delete process.env.VIRELO_MODEL_KEY
  delete process.env.VIRELO_TRIAL_PASSWORD
  const desktop = lacksDisplay ? await startInvisibleDesktop() : undefined
  return {
    env: desktop?.env ?? process.env,
    async close() {
      services?.kill()
      await desktop?.stop()
    },
  }
}

async function startServices() {
  // An earlier `npm start` is still running: its window is about to be brought to the front.
  if (await fetch(servicesOrigin).catch(() => false)) return undefined
  const services = fork('out/services/main.js', ['--data', '.local/services'])
  const ready = await Promise.race([once(services, 'message'), once(services, 'exit').then(() => false)])
  return ready ? services : fail('The local services did not start.')
}

async function startInvisibleDesktop() {
  const { startVirtualDesktop } = await importTypeScript('tests/support/virtual-desktop.ts')
  const desktop = await startVirtualDesktop()
  console.log(`There is no screen, so the window opens on the virtual display ${desktop.env.DISPLAY}.`)
  return desktop
}
