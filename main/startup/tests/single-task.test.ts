/*
 * Opens a folder on a signed-in desktop and drives tasks in it through `ask`, which carries the
 * requests for files, tasks and sign-out alike. The model's answers must be queued before a task
 * starts. What the window is told of a task is read back from the pushes on `vrd:task-state`.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices, steps } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInDesktop } from './signed-in-desktop.fixture.ts'

/**
 * The dialog's answer must be queued before the open request, which takes its folder from there.
 * `cells` lies inside the temporary root, so `../data` leads out of it.
 */
async function anOpenFolder() {
  const services = await startServices()
  const root = await temporaryFolder()
  const desktop = await aSignedInDesktop(services, root)
  const folder = join(root, 'cells')
  await mkdir(folder)
  await writeFile(join(folder, 'notes.txt'), 'Ct 21')
  desktop.shell.dialogs.openDialogs.answer([folder])
  await desktop.ask('vrd:open-workspace')
  const lastPush = () =>
    desktop.shell.messages.pushes.findLast(({ channel }) => channel === 'vrd:task-state')?.values[0]
  return { ...desktop, services, lastPush }
}

test('a task runs in the chosen folder, and is found again in its history', async () => {
  const { ask, services, lastPush } = await anOpenFolder()
  expect(await ask('vrd:workspace-files', '')).toMatchObject({ value: [{ name: 'notes.txt' }] })
  expect(await ask('vrd:read-local-file', '../data')).toMatchObject({ code: 'INVALID_PATH' })
  expect(await ask('vrd:select-recent-workspace', '/')).toMatchObject({ code: 'INVALID_PATH' })

  services.model.next([steps.say('好')])
  await ask('vrd:task-start', 'qPCR')
  await expect.poll(lastPush).toMatchObject({ status: 'completed' })
  expect(await ask('vrd:task-new')).toMatchObject({ value: { items: [] } })
  const history = await ask('vrd:task-history')
  const resumed = await ask('vrd:task-resume', history.ok ? history.value[0]?.id : '')
  expect(resumed).toMatchObject({ value: { items: [{ text: 'qPCR' }, { text: '好' }] } })
})

test('a running task is named before a quit, and ends with its account', async () => {
  const { ask, services, runningWork, lastPush } = await anOpenFolder()
  // The promise never settles, so the task is still running when its label is read.
  services.model.next([steps.silence(new Promise(() => {}))])
  await ask('vrd:task-start', 'qPCR')
  expect(await runningWork.labels()).toEqual(['正在执行的任务'])

  await ask('vrd:logout')
  expect(await runningWork.labels()).toEqual([])
  // The sign-out ends the running task, and the last push clears its items along with the folder.
  expect(lastPush()).toMatchObject({ status: 'idle', items: [], workspace: null })
})
