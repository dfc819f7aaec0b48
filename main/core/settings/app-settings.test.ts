/*
 * Exercises AppSettings against real files in temporary folders, with a fake shell for the
 * permission boxes and a development sealer for the encryption. A shared helper builds one
 * instance over a root folder and a mutable identity, so a test can switch the account underneath
 * running calls. A second instance over the same root and sealer starts with no cache and so shows
 * what really reached the disk. Most cases turn on revisions: an update names the revision it was
 * made on, starting at 0, and a successful write raises it by one.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { toDesktopError } from '../../../common/errors/index.ts'
import { type AppSettingsPatch, defaultAppSettings } from '../../../common/settings/index.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { FakeShell } from '../../../shell/fake-shell.fixture.ts'
import { folderContents, unreadableCopies } from '../../../tests/support/folder-contents.ts'
import { smallDisk } from '../../../tests/support/machine/small-disk.ts'
import { collectListenerFailures } from '../../../tests/support/runner/listener-failures.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createDevelopmentSealer } from '../storage/development-sealer.ts'
import { AppSettings } from './app-settings.ts'
import { confirmDefaultPermission } from './permission-confirmation.ts'

async function someSettings(folder?: string) {
  const root = folder ?? (await temporaryFolder())
  const sealer = createDevelopmentSealer(await temporaryFolder())
  const { dialogs } = new FakeShell()
  // One object shared by the instances made here. It is mutated in place, so a switch is visible
  // to fences that calls in flight already hold.
  const identity = { owner: 'ada', revision: 1 }
  const restart = () =>
    new AppSettings({
      root,
      sealer,
      identity: () => identity,
      confirmPermission: permission => confirmDefaultPermission(dialogs, permission),
    })
  const settings = restart()
  const changes = vi.fn()
  settings.events.on('change', changes)
  // The account revision is read at the time of the call, so these updates are stale only in the
  // settings revision that the test passes.
  const update = (revision: number, patch: AppSettingsPatch) =>
    settings.update({ accountRevision: identity.revision, revision, patch })
  const switchAccount = (owner: string) => Object.assign(identity, { owner, revision: identity.revision + 1 })
  return { root, sealer, boxes: dialogs.messageBoxes, settings, changes, restart, update, switchAccount }
}

test('a change is announced, outlives the process, and belongs to its account', async () => {
  const { settings, changes, restart, update, switchAccount } = await someSettings()

  const saved = await update(0, { showReasoning: true })

  expect(saved).toEqual({ accountRevision: 1, settings: { ...defaultAppSettings(), revision: 1, showReasoning: true } })
  expect(changes.mock.calls).toEqual([[saved]])
  expect(await restart().read()).toEqual(saved)
  // Changing the returned object must not reach the cache. The next read would otherwise report a
  // permission that nobody confirmed.
  saved.settings.defaultExecutionPermission = 'full'
  expect((await settings.read()).settings.defaultExecutionPermission).toBe('workspace')
  // The account revision goes from 1 to 2, which misses the cache, and the new owner's hash leads
  // to a folder without a file, hence the defaults.
  switchAccount('grace')
  expect(await settings.read()).toEqual({ accountRevision: 2, settings: defaultAppSettings() })
})

test('a listener that throws doesn’t turn a saved change into a failure', async () => {
  const { settings, update } = await someSettings()
  const failures = collectListenerFailures()
  // The listener runs after the file is written and the cache replaced, so its error has to
  // surface apart from the promise of the update.
  settings.events.on('change', () => {
    throw new Error('The notifier is broken')
  })

  expect(await update(0, { showReasoning: true })).toMatchObject({ settings: { showReasoning: true } })
  expect(failures).toHaveLength(1)
})

test('a change made on a stale view is refused', async () => {
  const { settings, update } = await someSettings()
  const patch = { showContextUsage: true }

  // The calls queue in this order. The first raises the revision to 1, the second still names 0,
  // and the third names the right settings revision but account revision 0 instead of 1.
  const [first, ...stale] = await Promise.allSettled([
    update(0, { showReasoning: true }),
    update(0, patch),
    settings.update({ accountRevision: 0, revision: 1, patch }),
  ])

  expect(first.status).toBe('fulfilled')
  expect(stale).toMatchObject([{ reason: { code: 'SETTINGS_CONFLICT' } }, { reason: { code: 'SETTINGS_CONFLICT' } }])
})

test('only a wider permission is asked for, and only its own button gives it', async () => {
  const { root, boxes, update } = await someSettings()
  // One answer for each box expected: the refusal, then full access, then full control.
  boxes.answer('取消', '允许完全访问', '允许完全控制')

  await expect(update(0, { defaultExecutionPermission: 'full' })).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(await folderContents(root)).toEqual({})
  // The indexes serve as revisions 0 to 3, which also proves that the refused update used none up.
  // The second 'full' equals the current value and 'workspace' is the narrowest, so neither opens
  // a box.
  for (const [revision, permission] of (['full', 'full', 'full_control', 'workspace'] as const).entries()) {
    await update(revision, { defaultExecutionPermission: permission })
  }

  expect(boxes.shown.map(box => box.title)).toEqual(['默认完全访问', '默认完全访问', '默认完全控制'])
})

test('the settings are read on while the user thinks about a wider permission', async () => {
  const { boxes, settings, update } = await someSettings()
  const asking = update(0, { defaultExecutionPermission: 'full' })
  // Once the box is open, the queue has finished the first load and is free for other calls.
  await vi.waitUntil(() => boxes.isOpen)

  expect(await settings.browserAccess('ada')).toMatchObject({ enabled: true })
  await update(0, { showReasoning: true })
  boxes.answer('允许完全访问')

  // Consent doesn't rescue the update: it was made on revision 0, and the other change has
  // meanwhile moved the settings to 1.
  await expect(asking).rejects.toMatchObject({ code: 'SETTINGS_CONFLICT' })
  expect((await settings.read()).settings).toMatchObject({ revision: 1, defaultExecutionPermission: 'workspace' })
})

test('nothing is saved or answered for an account that has gone meanwhile', async () => {
  const { root, sealer, settings, changes, update, switchAccount } = await someSettings()
  // Switches the account in the middle of the write, after the settings were loaded but before the
  // file is put in place.
  vi.spyOn(sealer, 'encrypt').mockImplementationOnce(async () => {
    switchAccount('grace')
    return Buffer.from('sealed')
  })

  // Both calls capture their identity here, while it is still 'ada'. The read waits in the queue
  // behind the write and finds its fence broken when its turn comes.
  const outcomes = await Promise.allSettled([update(0, { showReasoning: true }), settings.read()])

  expect(outcomes).toMatchObject([{ reason: { code: 'SESSION_CHANGED' } }, { reason: { code: 'SESSION_CHANGED' } }])
  expect(await folderContents(root)).toEqual({})
  expect(changes).not.toHaveBeenCalled()
})

test('an unreadable file gives safe values and a warning, and a copy is kept when it is replaced', async () => {
  const { root, settings, restart, update } = await someSettings()
  // Has to match the path that AppSettings builds from the owner, or the damaged file would never
  // be found.
  const path = join(root, sha256Hex('ada'), 'settings.encrypted')
  await mkdir(dirname(path))
  await writeFile(path, 'damaged')

  expect(await settings.read()).toMatchObject({
    settings: { webSearchEnabled: false, agentBrowserToolsEnabled: false, hitlWaitMode: 'manual' },
    warning: '设置暂不可读取，网页工具已停用，执行权限为请求批准。',
  })
  // The fallback starts from the default record, so the first change is made on revision 0 even
  // though a file exists.
  await update(0, { showReasoning: true })
  const saved = await update(1, { webSearchEnabled: true })

  expect(saved).not.toHaveProperty('warning')
  expect(await restart().read()).toEqual(saved)
  // Two updates leave a single copy: the first replaces the damaged file, the second a readable
  // one.
  expect(await unreadableCopies(root)).toEqual(['damaged'])
})

test('the browser epoch moves with its switch and with a reset, and with nothing else', async () => {
  const { settings, update } = await someSettings()

  // The browser tools are already on by default, so naming them with the same value leaves the
  // second part of the epoch at 0.
  await update(0, { showReasoning: true, agentBrowserToolsEnabled: true })
  expect(await settings.browserAccess('ada')).toEqual({ enabled: true, epoch: '1:0' })
  await update(1, { agentBrowserToolsEnabled: false })
  expect(await settings.browserAccess('ada')).toEqual({ enabled: false, epoch: '1:1' })
  // The switch stays off across the reset, yet the count goes from 1 to 2, so an epoch taken
  // before the reset no longer matches.
  settings.reset()
  expect(await settings.browserAccess('ada')).toEqual({ enabled: false, epoch: '1:2' })
  await expect(settings.browserAccess('grace')).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
})

test.for([
  ['fill', '磁盘空间不足，请清理出一些空间后重试。'],
  ['makeReadOnly', '磁盘或文件夹为只读，请恢复写入权限后重试。'],
] as const)('after %s the old settings hold, and the user is told what to do', async ([trouble, advice], context) => {
  const disk = await smallDisk(context)
  const { settings, restart, update } = await someSettings(disk.folder)
  const saved = await update(0, { showReasoning: true })
  await disk[trouble]()

  // Turns the rejection into a value, with the system error translated into the message that the
  // user would see.
  const refusal = await update(1, { showReasoning: false }).catch(toDesktopError)

  expect(refusal).toMatchObject({ message: advice })
  // The cache is replaced only after a successful write, so the running instance and the file
  // agree on the old settings.
  expect(await settings.read()).toEqual(saved)
  expect(await restart().read()).toEqual(saved)
  await disk.repair()
  // The failed attempt didn't consume a revision: the same request on 1 now succeeds and gives 2.
  expect((await update(1, { showReasoning: false })).settings.revision).toBe(2)
})

test('a flush waits for the write that has begun, but not for the user’s answer to a question', async () => {
  const { root, sealer, boxes, settings, update } = await someSettings()
  // Resolves when encryption starts, which marks the moment from which a flush has a write to wait
  // for.
  const sealing = deferred()
  const { encrypt } = sealer
  sealer.encrypt = text => {
    sealing.resolve()
    return encrypt(text)
  }
  const asking = update(0, { defaultExecutionPermission: 'full' })
  await vi.waitUntil(() => boxes.isOpen)
  // The answer comes only further down, so a flush that waited for the box would hang here.
  await settings.flush()

  boxes.answer('允许完全访问')
  // Without this wait the flush could find the queue still empty and return before the write was
  // queued.
  await sealing.promise
  await settings.flush()

  // Checked before the update itself is awaited, so it is the flush alone that guarantees the
  // file.
  expect(existsSync(join(root, sha256Hex('ada'), 'settings.encrypted'))).toBe(true)
  await asking
})
