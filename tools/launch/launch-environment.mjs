import { once } from 'node:events'
import { importTypeScript } from '../import-typescript.mjs'
import { fail } from '../run.mjs'
import { ensureServices } from './local-services.mjs'

export const lacksDisplay = process.platform === 'linux' && !process.env.DISPLAY

/** Starts what the application needs around it: the local services and, where there is no screen, a virtual one. */
export async function startLaunchEnvironment() {
  let isEnding = false
  // Ctrl+C reaches the application and the services too, and this tool ends after them.
  process.on('SIGINT', () => {
    isEnding = true
  })
  const services = await ensureServices().catch(error => fail(error.message))
  const servicesEnded = services && once(services, 'exit').then(tellServicesEnded)
  // These secrets are for the services alone: the application starts commands that a model has written.
  delete process.env.VIRELO_MODEL_KEY
  delete process.env.VIRELO_TRIAL_PASSWORD
  const desktop = lacksDisplay ? await startInvisibleDesktop() : undefined

  function tellServicesEnded() {
    console.log(
      `The local services have stopped.${isEnding ? '' : ' `npm start` in another terminal brings them back.'}`,
    )
  }

  return {
    env: desktop?.env ?? process.env,
    /** Absent where the services belong to an earlier start. */
    servicesEnded,
    async close() {
      isEnding = true
      services?.kill()
      await Promise.all([servicesEnded, desktop?.stop()])
    },
  }
}

async function startInvisibleDesktop() {
  const { startVirtualDesktop } = await importTypeScript('tests/support/machine/virtual-desktop.ts')
  const desktop = await startVirtualDesktop()
  console.log(`There is no screen, so the window opens on the virtual display ${desktop.env.DISPLAY}.`)
  return desktop
}
