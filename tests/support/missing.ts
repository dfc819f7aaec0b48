import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gatedRequests, pushes } from '../../common/bridge/index.ts'
import { walkInside } from '../../lib/files/walk-inside.ts'
import { type SwitchSteps, switchSteps } from '../../main/account/switching/switch-steps.ts'
import { type WorkKind, workLabels } from '../../main/core/lifecycle/running-work.ts'
import { shutdownOrder } from '../../main/core/lifecycle/shutdown-order.ts'
import { anInstalledDesktop } from '../../main/startup/start-desktop.fixture.ts'
import { startup } from '../../main/startup/start-desktop.ts'
import { startupOrder } from '../../main/startup/startup-order.ts'

/** Starts the real list on the fake shell and looks at who has enrolled. */
export async function findMissing() {
  const folder = await mkdtemp(join(tmpdir(), 'virelo-'))
  const core = await anInstalledDesktop(folder)
  let enrolled: SwitchSteps | undefined
  // What the list makes is handed only to its steps, so one more is put at its end.
  const watched = startup.step('account-restore', ({ accountSwitch }) => {
    enrolled = accountSwitch.steps
  })
  await watched.run(core, () => false)
  await core.shutdown.shutdownServices()
  await rm(folder, { recursive: true, force: true })

  const unhandled: string[] = core.gate.unhandledChannels
  const source = await readMainSource()
  return [
    gaps('Channels', Object.keys(gatedRequests), channel => !unhandled.includes(channel)),
    gaps('Start-up steps', startupOrder, step => startup.names.includes(step)),
    gaps('Shutdown steps', shutdownOrder, step => core.shutdown.has(step)),
    gaps('Account-switch steps', switchSteps, step => enrolled?.has(step) === true),
    // A push enrols nowhere: it is sent by a call or by a row of the push table.
    gaps('Pushes', Object.keys(pushes), channel => new RegExp(`push\\(\\s*'${channel}'|'${channel}':`).test(source)),
    gaps('Quit labels', Object.keys(workLabels) as WorkKind[], kind => core.runningWork.has(kind)),
  ]
}

function gaps<Name extends string>(title: string, names: readonly Name[], isThere: (name: Name) => boolean) {
  return { title, all: names.length, missing: names.filter(name => !isThere(name)) }
}

async function readMainSource(): Promise<string> {
  const texts = []
  for await (const { path } of walkInside('main')) {
    if (/(?<!\.test|\.fixture)\.ts$/.test(path)) texts.push(await readFile(path, 'utf8'))
  }
  return texts.join('\n')
}
