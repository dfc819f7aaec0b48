/*
 * Interrupts one upload twice, by a sign-out and by a quit, and checks that it can be continued
 * each time, then covers the ways in which choosing a file makes no task. Holding a request at the
 * services fixes the moment of each interruption, so the holds are set before the step that
 * triggers them.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInDesktop, aStartedDesktop } from './signed-in-desktop.fixture.ts'

const upload = { kind: 'upload', parentId: null } as const

async function aDesktopWithAFile() {
  const services = await startServices()
  const folder = await temporaryFolder()
  const path = join(await temporaryFolder(), 'a.txt')
  await writeFile(path, 'a')
  const desktop = await aSignedInDesktop(services, folder)
  const { phone, password } = services.trial
  const signInAgain = () => desktop.ask('vrd:logout').then(() => desktop.ask('vrd:login', { phone, password }))
  return { ...desktop, services, folder, path, signInAgain, dialogs: desktop.shell.dialogs.openDialogs }
}

test('a sign-out and a quit each pause an upload, which is then continued', async () => {
  const { ask, services, folder, path, dialogs, signInAgain, shutdown } = await aDesktopWithAFile()
  const paused = { value: { tasks: [{ phase: 'paused', message: '传输已暂停，可以继续。', failed: 0 }] } }
  dialogs.answer([path])
  // The first interruption falls in the preparation, before any content is sent.
  const first = services.hold(/prepare$/)
  const { taskId } = ((await ask('vrd:cloud-transfer', upload)) as { value: { taskId: string } }).value
  const resume = { kind: 'control', action: 'resume', taskId } as const
  await first.arrived
  await signInAgain()
  expect(await ask('vrd:cloud-transfer-tasks', { kind: 'list' })).toMatchObject(paused)

  // The second one falls later, while the content itself is on its way.
  const second = services.hold(/^PUT \/objects/)
  await ask('vrd:cloud-transfer-tasks', resume)
  await second.arrived
  await shutdown.shutdownServices()
  // The new desktop gets the same folder, which is how it can know the task of the one that was
  // shut down.
  const restarted = await aStartedDesktop(services, folder)
  expect(await restarted.ask('vrd:cloud-transfer-tasks', { kind: 'list' })).toMatchObject(paused)
  await restarted.ask('vrd:cloud-transfer-tasks', resume)
  await vi.waitUntil(() => services.effects('drive-upload.completed').length === 1, 10_000)
  // The file is a single byte, so one part is enough: the interrupted request left none behind,
  // and the resumed one sent it once.
  expect(services.effects('object-part.received')).toHaveLength(1)
})

test('a dialog that is cancelled, or answered under another session, makes no task', async () => {
  const { ask, path, dialogs, signInAgain } = await aDesktopWithAFile()
  dialogs.answer([])
  expect(await ask('vrd:cloud-transfer', upload)).toEqual({ ok: true, value: { cancelled: true } })
  const asked = ask('vrd:cloud-transfer', upload)
  // The dialog must be open before the account changes, so that the choice is asked for under one
  // session and answered under the next.
  await vi.waitUntil(() => dialogs.isOpen)
  await signInAgain()
  dialogs.answer([path])
  expect(await asked).toMatchObject({ code: 'SESSION_CHANGED' })
  expect(await ask('vrd:cloud-transfer-tasks', { kind: 'list' })).toMatchObject({ value: { tasks: [] } })
})
