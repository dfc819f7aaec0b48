// npm run dev: like npm start in a profile of its own. Saving reloads the page or restarts the main process.

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import { resolve } from 'node:path'
import { mainProcess } from './build/main-process.mjs'
import { lacksDisplay, startLaunchEnvironment } from './launch/launch-environment.mjs'
import { prepare } from './setup/prepare.mjs'

await prepare({
  targets: ['renderer', 'runtime', 'automation', 'legal', 'services', 'cloud-host'],
  virtualDesktop: lacksDisplay,
})
const { buildMain } = await import('./build/application.mjs')
const { buildWhatChanged } = await import('./build/targets.mjs')

const data = resolve('.local/development')
const { env, close } = await startLaunchEnvironment()
let application
let rebuilding = Promise.resolve()

await restart()
onSave(['renderer'], async () => {
  await buildWhatChanged(['renderer'])
  application.send({ type: 'renderer-changed' })
})
onSave(mainProcess, restart)
onSave(['runtime'], () => application.send({ type: 'native-changed' }))

async function restart() {
  await buildWhatChanged(['renderer'])
  await buildMain('out/development', { development: { profile: 'local', data, accountModel: true } })
  if (application) {
    application.off('exit', end).kill()
    await once(application, 'exit')
  }
  application = fork('out/development/main.js', [`--user-data-dir=${data}`], { env }).on('exit', end)
}

async function end(code) {
  await close()
  process.exit(code ?? 1)
}

/** An editor saves in several steps, so the action waits for a quiet moment. A build that fails leaves all as it is. */
function onSave(folders, action) {
  let timer
  const act = () => {
    rebuilding = rebuilding.then(action).catch(error => console.error(error.message))
  }
  for (const folder of folders) {
    watch(folder, { recursive: true }, () => {
      clearTimeout(timer)
      timer = setTimeout(act, 100)
    })
  }
}
