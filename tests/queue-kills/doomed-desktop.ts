// node doomed-desktop.js <folder> <project>: the whole main process on the fake shell. Its parent plays the page.

import { setTimeout as sleep } from 'node:timers/promises'
import { anInstalledDesktop } from '../../main/startup/start-desktop.fixture.ts'
import { startDesktop } from '../../main/startup/start-desktop.ts'

const [folder = '', project = ''] = process.argv.slice(2)
const desktop = await anInstalledDesktop(folder)
desktop.shell.dialogs.openDialogs.answer([project])
await startDesktop(desktop)
while (desktop.state.restoringAccount) await sleep(10)

process.on('message', async ({ channel, payload }: { channel: string; payload: unknown }) => {
  process.send?.(await desktop.shell.messages.invoke(channel, payload))
})
process.once('disconnect', () => process.exit())
process.send?.({})
