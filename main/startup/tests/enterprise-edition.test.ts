/*
 * Checks the enterprise edition, in which tasks and plans run on a model endpoint that the user
 * enters, without signing in. Each test starts its own endpoint, saves it as a profile and then
 * works through the workbench; what the endpoint received serves as evidence next to what the
 * window shows.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { planDayKey } from '../../../common/plans/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { chunk, startModelEndpoint, streaming } from '../../../tests/support/services/model-endpoint.ts'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { planningAnswer, walkWholeTask, wholeTaskAnswer } from './chat-completions-task.fixture.ts'
import { aStartedDesktop } from './signed-in-desktop.fixture.ts'
import { hasEnded, workbenchOf } from './workbench/workbench.fixture.ts'

// Hoisted code runs before the imports, so a module that reads this global while it loads already
// finds the enterprise edition.
vi.hoisted(() => vi.stubGlobal('BUILD_VARIANT', { edition: 'enterprise' }))

test('without an account, a task runs on an endpoint of the user’s own, and goes on in a copy', async () => {
  const folder = await temporaryFolder()
  const desktop = await aStartedDesktop(await startServices(), folder)
  const { ask, shell, paths } = desktop
  const { act, addProject, write, until } = workbenchOf(desktop)
  const { origin, received } = await startModelEndpoint(
    streaming(chunk({ content: '好' }), chunk({}, 'stop'), '[DONE]'),
  )
  expect(await ask('vrd:model-catalog')).toEqual({ ok: true, value: { models: [], defaultModel: null } })
  await addProject(join(folder, 'cells'))

  const profile = { endpoint: `${origin}/v1`, protocol: 'chat-completions', model: 'bio-7b', apiKey: 'secret' } as const
  await ask('vrd:enterprise-model', { kind: 'save', value: { ...profile, revision: 0 } })
  expect(shell.messages.pushes.filter(({ channel }) => channel === 'vrd:enterprise-model-changed')).toHaveLength(1)
  expect(await ask('vrd:model-catalog')).toMatchObject({ value: { models: [{ label: 'bio-7b' }] } })
  // Latin-1 turns each byte into one character, so a binary file can be searched for the key
  // without bytes being lost in decoding.
  expect(await readFile(join(paths.userData, 'enterprise-model.encrypted'), 'latin1')).not.toContain('secret')

  await write('qPCR')
  expect((await until(hasEnded)).state?.items).toMatchObject([{ text: 'qPCR' }, { text: '好' }])
  // The array comparison also checks the length: the message led to exactly one request, with the
  // saved key as its bearer token.
  expect(received).toMatchObject([{ authorization: 'Bearer secret', body: { model: 'bio-7b' } }])

  const { sessionId, projectId } = await act('snapshot', {})
  const snapshot = await ask('vrd:snapshot')
  // Falls back to 0 when the snapshot fails or has no revision.
  const revision = (snapshot.ok && snapshot.value.account.revision) || 0
  const copy = { operationId: newId(), sourceSessionId: sessionId ?? '', projectId: projectId ?? '', revision }
  const { sessionFork } = await act('sessionFork', copy)
  await act('sessionOpen', { id: sessionFork.sessionId ?? '' })
  await write('继续')
  // Four items are the question and answer taken over from the source session and the new pair, so
  // the copy kept its history.
  await until(view => hasEnded(view) && view.state?.items.length === 4)
})

test('a whole task runs on such an endpoint', async () => {
  const folder = await temporaryFolder()
  const desktop = await aStartedDesktop(await startServices(), folder)
  const { origin } = await startModelEndpoint(wholeTaskAnswer)
  const profile = { endpoint: `${origin}/v1`, protocol: 'chat-completions', model: 'bio-7b', apiKey: 'secret' } as const
  await desktop.ask('vrd:enterprise-model', { kind: 'save', value: { ...profile, revision: 0 } })
  const workbench = workbenchOf(desktop)
  await workbench.addProject(join(folder, 'cells'))
  // The walk reads the file that the command wrote, so it needs the very folder that was added as
  // the project.
  await walkWholeTask(workbench, join(folder, 'cells'))
})

test('a plan that the user confirms runs on this computer, and the services hear nothing of it', async () => {
  const folder = await temporaryFolder()
  const services = await startServices()
  const desktop = await aStartedDesktop(services, folder)
  const { addProject, write } = workbenchOf(desktop)
  await addProject(join(folder, 'cells'))
  // Date and time come from one moment, so midnight can't fall between them. The time is cut to
  // minutes, 09:05:30 becoming 09:05, which makes the plan due right after it is confirmed.
  const now = new Date()
  const wish = {
    title: '汇总',
    note: 'said-plan',
    date: planDayKey(now),
    time: now.toTimeString().slice(0, 5),
  }
  const { origin, received } = await startModelEndpoint(planningAnswer(wish))
  const profile = { endpoint: `${origin}/v1`, protocol: 'chat-completions', model: 'bio-7b', apiKey: 'secret' } as const
  await desktop.ask('vrd:enterprise-model', { kind: 'save', value: { ...profile, revision: 0 } })
  await write('每天汇总')
  // The id is taken from what the endpoint received, since the proposal's tool result goes back to
  // the model. A random UUID has the 36 characters matched here.
  const proposalId = await vi.waitUntil(() => JSON.stringify(received).match(/proposal-[\w-]{36}/)?.[0], 30_000)
  await desktop.ask('vrd:local-plan', { kind: 'confirm-proposal', proposalId })
  await expect
    .poll(() => desktop.ask('vrd:local-plan', { kind: 'list' }), { timeout: 30_000 })
    .toMatchObject({ value: { items: [{ status: 'done', runCount: 1, latestResult: { summary: '正常' } }] } })
  // Covers the whole test from the start of the desktop, not just the plan's run.
  expect(services.requests()).toEqual([])
})
