/*
 * Runs the sandbox store against a fake desktop whose answers each test scripts by query kind, and
 * checks the form helpers without a store. Fake timers replace the clock, so a test moves polling
 * on by hand and the awaited advance also lets pending answers settle. The store cases follow
 * failures: which message is shown, what stays on the page beside it, and what clears it again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SandboxApp, SandboxJob } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { openForm, submissionOf, summaryOf } from './sandbox-form.ts'
import { SandboxStore } from './sandbox-store.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a failed poll is shown until the next one succeeds, and says nothing of the jobs', async () => {
  let isOnline = false
  const { desktop } = new FakeDesktop().answer('vrd:sandbox-query', () => {
    if (!isOnline) throw new DesktopError('NETWORK_UNAVAILABLE', 'offline')
    return { jobs: [], uncertain: 0 }
  })
  const store = new SandboxStore({ desktop, localProjectId: 'p', confirm: () => true })
  const stop = store.pollJobs()
  // The first poll starts at once, so advancing by zero is enough to settle it without reaching
  // the second.
  await vi.advanceTimersByTimeAsync(0)
  expect(store.state).toMatchObject({ error: 'offline', listed: false })
  isOnline = true
  // Equals the store's polling interval; a shorter step would leave the second poll unfired and
  // the error in place.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(store.state).toMatchObject({ error: '', listed: true })
  stop()
})

test('a failed poll leaves an open result', async () => {
  const { desktop } = new FakeDesktop().answer('vrd:sandbox-query', ({ kind }) => {
    if (kind === 'jobs') throw new DesktopError('SANDBOX_UNAVAILABLE', 'busy')
    return { stage: 'succeeded', inputs: [], artifacts: [] }
  })
  const store = new SandboxStore({ desktop, localProjectId: 'p', confirm: () => true })
  // Opening a result is an operation, and operations are ignored until the store is active.
  store.activate()
  await store.openDetail({ id: 'j', projectId: 'p' } as SandboxJob)
  const stop = store.pollJobs()
  await vi.advanceTimersByTimeAsync(0)
  expect(store.state).toMatchObject({ error: 'busy', detail: { stage: 'succeeded' } })
  stop()
})

test('the catalogue shows also where the linked project cannot be read, and the project that the user chose stays', async () => {
  const projects = [{ id: 'vl', name: 'VL' }]
  const { desktop } = new FakeDesktop().answer('vrd:sandbox-query', ({ kind }) => {
    if (kind === 'agentConfig') throw new DesktopError('SEALED_STATE_DAMAGED', 'damaged')
    return { projects, apps: [] }
  })
  const store = new SandboxStore({ desktop, localProjectId: 'p', confirm: () => true })
  await store.loadCatalog()
  expect(store.state).toMatchObject({ projects, error: 'damaged', loadingCatalog: false })
  // The choice makes the reload skip the linked project, whose query would fail here again and
  // bring the error back.
  store.chooseProject('vl')
  await store.reload()
  expect(store.state).toMatchObject({ projectId: 'vl', error: '' })
})

test('only what differs from the defaults is submitted, so that a field which does not apply stays empty', () => {
  // All three share the default 5. The untouched one is left out, 6 is sent, and the emptied one
  // is sent as an empty text because it too differs from 5.
  const fields = ['hidden', 'changed', 'cleared'].map(key => ({ key, label: key, type: 'text', required: false }))
  const app = { id: 'a', version: '1', fields: fields.map(field => ({ ...field, default_value: 5 })) } as SandboxApp
  const form = openForm(app)
  const values = { ...form.values, changed: '6', cleared: '' }
  expect(submissionOf({ ...form, values }, 'p').values).toEqual({ changed: '6', cleared: '' })
})

test('what was chosen is confirmed by the names that the form shows', () => {
  // The default is the value `localpair`, but the summary must give its label; likewise `false`
  // must read 否.
  const options = [{ label: '局部比对', value: 'localpair' }]
  const fields = [
    { key: 'method', label: '算法', type: 'select', required: false, options, default_value: 'localpair' },
    { key: 'local', label: '局部', type: 'boolean', required: false, default_value: false },
  ]
  const form = openForm({ id: 'a', version: '1', fields } as SandboxApp)
  expect(summaryOf(form).map(({ text }) => text)).toEqual(['局部比对', '否'])
})
