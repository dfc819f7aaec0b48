/*
 * Sends 'vrd:file-action' requests as the window would and checks the answers together with what
 * they leave in the diagnostics, the trash and the next start. Each test opens its own workbench
 * and wraps the request in a small helper that fills in the project. Dialog answers come from the
 * test itself, so they have to be given in the order in which the requests ask for them.
 */
import { mkdir, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setObservationSink } from '../../core/index.ts'
import { aStartedDesktop } from './signed-in-desktop.fixture.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

test('the window reads a file of its project, and the diagnostics learn only its type', async () => {
  const { ask, project, projectId } = await aWorkbench()
  const observed = vi.fn()
  setObservationSink(observed)
  // The sink is set for the whole module, so it is taken out again at the end, or later events
  // would still reach this mock.
  onTestFinished(() => setObservationSink(undefined))
  await writeFile(join(project, 'patient-7.HTML'), '报告')

  const read = (path: string, id = projectId) => ask('vrd:file-action', { kind: 'read', projectId: id, path })
  expect(await read('patient-7.HTML')).toMatchObject({ value: { text: '报告' } })
  // The unknown project is refused before any file matters, yet the failure is still reported with
  // the type taken from '.png'.
  expect(await read('patient-7.png', 'other')).toMatchObject({ code: 'INVALID_PROJECT' })

  const events = observed.mock.calls.map(([event]) => event).filter(event => event.attributes?.stage === 'read')
  expect(events).toMatchObject([
    { event_name: 'preview.ready', attributes: { file_type: 'html' } },
    { event_name: 'preview.failed', attributes: { file_type: 'image' } },
  ])
  // Both requested names begin with 'patient', so a name in any field of the events would be found
  // here.
  expect(JSON.stringify(events)).not.toContain('patient')
})

test('only what the user confirmed goes to the trash, even if its folder becomes a link meanwhile', async () => {
  const { ask, shell, folder, project, projectId } = await aWorkbench()
  const { messageBoxes } = shell.dialogs
  const moveToTrash = vi.spyOn(shell.system, 'moveToTrash')
  const trash = (path: string) => ask('vrd:file-action', { kind: 'trash', projectId, path })
  await mkdir(join(project, 'docs'))
  // The same name exists in the project's folder and in the one the link will lead to, so the
  // later refusal can't come from a missing file.
  for (const path of [join(project, 'docs/a'), join(folder, 'a')]) await writeFile(path, 'kept')

  expect(await trash('')).toMatchObject({ code: 'ROOT_PROTECTED' })
  messageBoxes.answer('取消', '移到废纸篓')
  expect(await trash('docs/a')).toMatchObject({ code: 'CANCELLED' })
  expect(await trash('docs/a')).toEqual({ ok: true, value: null })

  // Not awaited, since the folder has to be swapped while the question is still open.
  const asked = trash('docs/a')
  await vi.waitUntil(() => messageBoxes.isOpen)
  await rename(join(project, 'docs'), join(project, 'old'))
  await symlink(folder, join(project, 'docs'))
  messageBoxes.answer('移到废纸篓')
  expect(await asked).toMatchObject({ code: 'LINK' })
  // One call, from the confirmed request: neither the cancelled one nor the one through the link
  // got as far as the trash.
  expect(moveToTrash.mock.calls).toEqual([[join(project, 'docs/a')]])
})

test('unsaved edits outlast a restart, and too many leave the stored ones alone', async () => {
  const { ask, shutdown, services, folder, projectId } = await aWorkbench()
  const store = (text: string) =>
    ask('vrd:file-action', { kind: 'recovery', projectId, documents: { 'a.md': { text, version: 'v' } } })
  await store('草稿')
  expect(await store('x'.repeat(8 * 1024 * 1024))).toMatchObject({ code: 'DRAFT_LIMIT' })
  await shutdown.shutdownServices()

  // The same services and folder make this a restart. Asking without documents reads the stored
  // drafts instead of replacing them.
  const restarted = await aStartedDesktop(services, folder)
  expect(await restarted.ask('vrd:file-action', { kind: 'recovery', projectId })).toEqual({
    ok: true,
    value: { 'a.md': { text: '草稿', version: 'v' } },
  })
})
