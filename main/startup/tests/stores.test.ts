/*
 * Checks what lasts of settings, drafts, the account credential and the phone's grant when the
 * user signs out, the application quits, a file is damaged or the clock goes back. Each test signs
 * a desktop in, sends requests through `ask`, then looks at the replies, the pushes or the files
 * under `userData`. A restart is played by shutting one desktop down and signing in another on the
 * same services and folder. The shutdown has to finish first, so that the two don't work on the
 * same files.
 */
import { readdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { SealedStore } from '../../../lib/files/sealed-store.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { folderContents, unreadableCopies } from '../../../tests/support/folder-contents.ts'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInDesktop } from './signed-in-desktop.fixture.ts'

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

test('the window hears of saved settings and of their end, and can choose only a model that exists', async () => {
  const { ask, shell, revision: accountRevision } = await aSignedInDesktop(await startServices())
  const choose = (defaultModel: string) =>
    ask('vrd:app-settings', { accountRevision, revision: 0, patch: { defaultModel } })

  // A refused choice must not use up a revision: both calls send revision 0, and the second is
  // still accepted and gives 1.
  expect(await choose('no-such-model')).toMatchObject({ code: 'MODEL_UNAVAILABLE' })
  expect(await choose('vrd-default')).toMatchObject({ value: { settings: { revision: 1 } } })
  await ask('vrd:logout')

  // Each push carries its values as an array, so flattening gives the states in order: the saved
  // settings, then null for the sign-out.
  expect(shell.messages.pushed('vrd:app-settings-state').flat().slice(-2)).toMatchObject([
    { accountRevision, settings: { defaultModel: 'vrd-default' } },
    null,
  ])
  expect(await ask('vrd:app-settings')).toMatchObject({ code: 'LOGIN_REQUIRED' })
})

test('the window reaches only its own drafts, and only in the account that it shows', async () => {
  const { ask, shell, revision } = await aSignedInDesktop(await startServices())
  // `under` lets a test name another account revision than the one shown, such as `revision - 1`,
  // and see the request refused.
  const write = (key: string, under = revision) =>
    ask('vrd:business-draft', { kind: 'write', key, value: { plans: [] }, revision: under })
  const organize = (under: number) => ask('vrd:project-organization', { revision: under, action: { kind: 'read' } })

  expect(await write('desktop-notifications-v1')).toMatchObject({ code: 'FORBIDDEN' })
  expect(await write('share-outbox')).toMatchObject({ code: 'INVALID_INPUT' })
  expect(await write('direct-1', revision - 1)).toMatchObject({ code: 'SESSION_CHANGED' })
  expect(await organize(revision - 1)).toMatchObject({ code: 'SESSION_CHANGED' })
  expect(await organize(revision)).toMatchObject({ value: { revision: 0, spaces: [] } })
  expect(await write('plans-workspace-v1')).toEqual({ ok: true, value: null })
  // Only the last write was accepted, so a single push shows that the refused ones announced
  // nothing. The inner empty array is a push without values.
  expect(shell.messages.pushed('vrd:local-plan-changed')).toEqual([[]])
})

test('drafts that are still being saved outlive a sign-out and a quit', async () => {
  const services = await startServices()
  const folder = await temporaryFolder()
  const keys = Array.from({ length: 20 }, (_, index) => `direct-${index}`)
  for (const ending of ['sign-out', 'quit']) {
    const { ask, revision, shutdown, paths } = await aSignedInDesktop(services, folder)
    // The requests are not awaited, so their writes can still be under way when the ending begins.
    // The ending is part of each key, which keeps the second round from counting the first round's
    // files.
    for (const key of keys) void ask('vrd:business-draft', { kind: 'write', key: key + ending, value: 1, revision })

    await (ending === 'quit' ? shutdown.shutdownServices() : ask('vrd:logout'))

    const files = Object.keys(await folderContents(join(paths.userData, 'business-drafts')))
    expect(files.filter(file => file.endsWith(`${ending}.encrypted`))).toHaveLength(keys.length)
  }
})

test('a quit waits for the setting that is being saved', async ({ onTestFinished }) => {
  const { ask, revision, shutdown, paths } = await aSignedInDesktop(await startServices())
  // Kept before the spy replaces it, so that the real write still runs, with the store as its
  // `this`.
  const { write } = SealedStore.prototype
  // The shutdown step puts a fresh deferred here. With the first one, already resolved, that step
  // would end before the settings write had begun.
  let writing = deferred()
  const spy = vi.spyOn(SealedStore.prototype, 'write').mockImplementation(function (
    this: SealedStore<unknown>,
    ...args
  ) {
    // Resolves whichever deferred is current, as the write begins and before it has finished.
    // Resolving one a second time has no effect.
    writing.resolve()
    return write.apply(this, args)
  })
  onTestFinished(() => spy.mockRestore())
  // Begun as late as can be, so that no other step's waiting covers it.
  shutdown.add('shares', () => {
    // The phone's grant has been written since the sign-in.
    writing = deferred()
    void ask('vrd:app-settings', { accountRevision: revision, revision: 0, patch: { showReasoning: true } })
    // This step ends when the write starts, so the rest of the write has to be awaited elsewhere
    // in the shutdown.
    return writing.promise
  })
  // The listing is synchronous and shows the folder as it stands when this step's turn comes. If
  // the write were still going on, the settings file would be missing, or the folder itself, and
  // then the spy would throw instead of returning.
  const afterTheStores = vi.fn(() => readdirSync(join(paths.userData, 'app-settings'), { recursive: true }))
  shutdown.add('runtime-check', afterTheStores)

  await shutdown.shutdownServices()

  expect(afterTheStores).toHaveReturnedWith(expect.arrayContaining([expect.stringMatching(/settings\.encrypted$/)]))
})

test('a damaged credential costs one sign-in, and neither the start nor the settings', async () => {
  const services = await startServices()
  const folder = await temporaryFolder()
  const first = await aSignedInDesktop(services, folder)
  await first.ask('vrd:app-settings', { accountRevision: first.revision, revision: 0, patch: { showReasoning: true } })
  await first.shutdown.shutdownServices()
  await writeFile(join(first.paths.userData, 'account.encrypted'), 'VRDLOCAL1 and no more')

  const { ask, shell, paths } = await aSignedInDesktop(services, folder)

  expect(shell.dialogs.messageBoxes.shown).toEqual([])
  expect(await ask('vrd:app-settings')).toMatchObject({ value: { settings: { showReasoning: true } } })
  // The damaged file is set aside with its content unchanged and is not lost to the new sign-in.
  expect(await unreadableCopies(paths.userData)).toEqual(['VRDLOCAL1 and no more'])
})

test('a damaged grant shuts the phone out until the user lets it in again', async () => {
  const services = await startServices()
  const folder = await temporaryFolder()
  const first = await aSignedInDesktop(services, folder)
  // The phone is disabled when its grant gets damaged, so a grant that can't be read must count as
  // a refusal. Falling back to access would undo the user's choice.
  await first.ask('vrd:device', { kind: 'disable' })
  await first.shutdown.shutdownServices()
  const grants = join(first.paths.userData, 'remote-devices')
  const [grant = ''] = Object.keys(await folderContents(grants)).filter(path => path.endsWith('grant.encrypted'))
  await writeFile(join(grants, grant), 'VRDLOCAL1 and no more')

  const { ask } = await aSignedInDesktop(services, folder)

  expect(await ask('vrd:device')).toMatchObject({ value: { enabled: false } })
  expect(await ask('vrd:device', { kind: 'authorize-projects' })).toMatchObject({ value: { enabled: true } })
  expect(await unreadableCopies(grants)).toEqual(['VRDLOCAL1 and no more'])
})

test('a clock that jumps back a year loses no setting and no draft', async ({ onTestFinished }) => {
  const services = await startServices()
  const folder = await temporaryFolder()
  const { ask, revision, shutdown } = await aSignedInDesktop(services, folder)
  // The step doubles as the expected settings revision, so steps must run from 0 without gaps.
  // Step 1 stores a timeout of 100 + 1 = 101 and the draft value 1.
  async function save(step: number) {
    const patch = { hitlTimeoutSeconds: 100 + step }
    await ask('vrd:app-settings', { accountRevision: revision, revision: step, patch })
    await ask('vrd:business-draft', { kind: 'write', key: 'direct-1', value: step, revision })
  }
  await save(0)

  // Only `Date` is faked, so real timers go on and nothing awaited here stalls. The second save
  // happens a year before the first by this clock; a store that preferred the later time would
  // bring back 100 and 0.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 365 * 24 * 60 * 60 * 1000 })
  onTestFinished(() => void vi.useRealTimers())
  await save(1)
  await shutdown.shutdownServices()

  // The clock is still a year back during this start, as it is reset only when the test has
  // finished.
  const next = await aSignedInDesktop(services, folder)
  const draft = await next.ask('vrd:business-draft', { kind: 'read', key: 'direct-1', revision: next.revision })
  expect(draft).toEqual({ ok: true, value: 1 })
  expect(await next.ask('vrd:app-settings')).toMatchObject({ value: { settings: { hitlTimeoutSeconds: 101 } } })
})
