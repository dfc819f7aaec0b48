/*
 * Exercises `DraftStore` on real sealed files in a temporary folder, with an account and a clock
 * that a test can change at will. `aStore` supplies the store and shorthands for its requests; a
 * test acts through these and then compares answers, refusal codes or the raw contents of the root
 * folder. The cases run from sealing and account switches, through damaged files and a full disk,
 * to staged files, pending operations, plans and project organisation.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import type { AttachmentReference } from '../../../common/drafts/index.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { folderContents, unreadableCopies } from '../../../tests/support/folder-contents.ts'
import { smallDisk } from '../../../tests/support/machine/small-disk.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createDevelopmentSealer } from '../../core/storage/development-sealer.ts'
import { DraftStore } from './draft-store.ts'

const hourMs = 60 * 60 * 1000
const chat = 'direct-1'
/**
 * The bytes are a view into a larger buffer, so a store that saved the memory behind it, and not
 * just 1, 2 and 255, would fail the comparison.
 */
const picture = { name: '图.png', type: 'image/png', bytes: Buffer.from([0, 1, 2, 255]).subarray(1) }

/**
 * The store reads `world` through closures, so setting `world.account` switches the account and
 * `world.now` moves the clock without a new store.
 */
async function aStore(folder?: string) {
  const root = folder ?? (await temporaryFolder())
  const sealer = createDevelopmentSealer(await temporaryFolder())
  const world = { account: 'ada', now: Date.now() }
  const store = new DraftStore({ root, sealer, accountKey: () => world.account, clock: { now: () => world.now } })
  return {
    root,
    sealer,
    world,
    store,
    read: (key: string) => store.action({ kind: 'read', key }),
    write: (key: string, value: unknown) => store.action({ kind: 'write', key, value }),
    clear: (key: string, id?: string) =>
      store.action({ kind: 'clear', key, value: id ? { operation_id: id } : undefined }),
    stage: (key = chat, value = picture) => store.action({ kind: 'stage-file', key, value }),
    readFile: (value: AttachmentReference) => store.action({ kind: 'read-file', key: chat, value }),
    // Goes past the store to the file itself, always in the folder of 'ada'. `writeFile` makes no
    // folders, so a write or a staged file of that account must come first.
    overwrite: (key: string, bytes: string | Uint8Array) =>
      writeFile(join(root, sha256Hex('ada'), `${key}.encrypted`), bytes),
  }
}

/**
 * The caller must await the result, or the test could end before the refusal is checked.
 */
const refusedWith = (code: string, request: Promise<unknown>) => expect(request).rejects.toMatchObject({ code })

test('a draft is sealed, seen by its account alone, and cleared with its files', async () => {
  const { root, world, read, write, clear, stage } = await aStore()
  const draft = { text: 'secret', files: [await stage()] }

  await write(chat, draft)

  expect(await read(chat)).toEqual(draft)
  expect(Object.values(await folderContents(root)).join()).not.toMatch(/secret|image/)
  world.account = 'grace'
  // Each account has its own folder, so the other one finds nothing, which reads as null and not
  // as an error.
  expect(await read(chat)).toBeNull()
  world.account = 'ada'
  await clear(chat)
  expect(await folderContents(root)).toEqual({})
})

test('requests made before an account switch touch nothing after it', async () => {
  const { root, sealer, world, store, write, stage } = await aStore()
  // The switch comes while the first write is being sealed. That write fails at the fence around
  // the sealer; the other two already belong to 'ada' and fail when their turn in the queue comes.
  vi.spyOn(sealer, 'encrypt').mockImplementationOnce(async () => {
    world.account = 'grace'
    return Buffer.from('sealed')
  })

  const requests = [write(chat, 'running'), write(chat, 'queued'), stage()]
  await Promise.all(requests.map(request => refusedWith('SESSION_CHANGED', request)))
  // Naming 'ada' while 'grace' is signed in is refused at once, before the request joins the
  // queue.
  await refusedWith('SESSION_CHANGED', store.migrationJournal('write', {}, 'ada'))

  expect(await folderContents(root)).toEqual({})
})

test('an account switch calls off a write that is on the disk already, and a clear that waits behind it', async () => {
  const { root, sealer, world, write, clear, stage } = await aStore()
  await write(chat, 'kept')
  // Gives the waiting clear something to delete, so that the final comparison would show it if it
  // went ahead.
  await stage('direct-2')
  const before = await folderContents(root)
  // The write looks at the file that it is about to replace.
  vi.spyOn(sealer, 'decrypt').mockImplementationOnce(async () => {
    world.account = 'grace'
    // An answer that parses makes the old file count as readable, so only the switch can stop the
    // write.
    return '"kept"'
  })

  const requests = [write(chat, 'late'), clear('direct-2')]
  await Promise.all(requests.map(request => refusedWith('SESSION_CHANGED', request)))

  expect(await folderContents(root)).toEqual(before)
})

test.each(['write', 'clear'] as const)('before a %s, an unreadable draft and its files are copied', async kind => {
  const { root, store, read, stage, overwrite } = await aStore()
  await stage()
  // Taken while the staged file is the only one there, so it holds just what the copies must later
  // contain beside 'damaged'.
  const files = Object.values(await folderContents(root))
  await overwrite(chat, 'damaged')
  // The rule for a chat has no `isUsable`, so a damaged value makes the read fail and stays where
  // it is. Copies are made only when a write or a clear is about to replace it.
  await expect(read(chat)).rejects.toThrow()

  await store.action(kind === 'write' ? { kind, key: chat, value: null } : { kind, key: chat })

  expect((await unreadableCopies(root)).sort()).toEqual([...files, 'damaged'].sort())
  expect(await read(chat)).toBeNull()
})

// The third column is a value that opens and parses but that the key's `isUsable` refuses. It is
// undefined for the keys that take anything readable.
test.each([
  ['group-conversation-list-preferences', { unread: [] }, undefined],
  ['collaboration-expressions', { recent: [] }, undefined],
  ['sidebar-session-shortcuts-v1', { version: 1, pins: [], seen: {} }, { version: 2 }],
  ['cloud-session-reads-v1', { version: 1, records: {} }, undefined],
  ['cloud-composer-v1', { version: 1, entries: [] }, undefined],
  ['plans-workspace-v1', { plans: [], proposalDecisions: {} }, undefined],
  ['plans-cloud-pending-v1', { path: '/plans', method: 'POST', body: { operation_id: 'operation-0001' } }, { body: 1 }],
  ['cloud-computer-pending-v1', { path: '/tasks', body: { operation_id: 'operation-0001' } }, { operations: [] }],
  [
    'cloud-sidebar-operation-v1',
    { id: 'operation-0001', kind: 'session.create', target: { computerId: 'c'.repeat(32), projectId: 'p' } },
    { id: 'operation-0002', kind: 'session.merge' },
  ],
])('%s starts anew when it is damaged, and keeps what it held', async (key, value, unknownForm) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { root, sealer, read, write, overwrite } = await aStore()
  const whole = await sealer.encrypt(JSON.stringify(value))
  // In order: an empty file, a sealed one that lacks its last byte, one that opens but holds
  // broken JSON, and bytes that were never sealed.
  const damaged = [Buffer.alloc(0), whole.subarray(0, -1), await sealer.encrypt('{"cut'), Buffer.from('not sealed')]
  if (unknownForm) damaged.push(Buffer.from(await sealer.encrypt(JSON.stringify(unknownForm))))

  await write(key, value)
  for (const bytes of damaged) {
    await overwrite(key, bytes)
    // For the pending operations and the plans, a write first reads what is stored, so this also
    // shows that damage there doesn't block the key.
    await write(key, value)
    expect(await read(key)).toEqual(value)
  }

  // Each damaged file leaves one copy, so four or five in all, and none replaces an earlier one.
  // Rewriting a whole value adds none.
  expect(await unreadableCopies(root)).toHaveLength(damaged.length)
})

test('a full disk leaves the draft as it was, and no part of a file', async context => {
  const disk = await smallDisk(context)
  const { root, write, stage } = await aStore(disk.folder)
  await write(chat, 'kept')
  await disk.fill()
  const before = await folderContents(root)

  await refusedWith('ENOSPC', write(chat, 'new'))
  await refusedWith('ENOSPC', stage())

  expect(await folderContents(root)).toEqual(before)
})

describe('a staged file', () => {
  // An unreferred file may stay for 24 hours. A clock that went back gives it a negative age,
  // which is never past that limit.
  test.each([
    ['23 hours later', 23, true],
    ['after the clock has jumped back a year', -365 * 24, true],
    ['25 hours later', 25, false],
  ])('that nothing refers to, at a write %s', async (_, hours, stays) => {
    const { world, write, stage, readFile } = await aStore()
    const used = await stage()
    const unused = await stage()
    world.now += hours * hourMs

    // `used` is found two levels deep. `unused` stands inside a string, where its quotes are
    // escaped in the JSON text, so it doesn't count as a reference.
    await write(chat, { parts: [{ image: used }], quoted: JSON.stringify(unused) })

    expect(await readFile(used)).toEqual(picture)
    if (stays) expect(await readFile(unused)).toEqual(picture)
    else await refusedWith('DRAFT_ATTACHMENT_MISSING', readFile(unused))
  })

  test('is discarded only once its outbox no longer refers to it', async () => {
    const { store } = await aStore()
    // This key is open to internal callers alone, as is `discard-file`, hence the `true` at every
    // request.
    const key = 'share-outbox'
    const value = await store.action({ kind: 'stage-file', key, value: picture }, true)
    const discardAndRead = async (outbox: unknown[]) => {
      // The outbox is written first, because discarding goes by what is stored at that moment.
      await store.action({ kind: 'write', key, value: outbox }, true)
      await store.action({ kind: 'discard-file', key, value }, true)
      return store.action({ kind: 'read-file', key, value }, true)
    }

    expect(await discardAndRead([value])).toEqual(picture)
    // The clock hasn't moved, so it is the discard that removes the file and not the sweep, which
    // would wait a day.
    await refusedWith('DRAFT_ATTACHMENT_MISSING', discardAndRead([]))
  })

  test('must be neither empty nor too large, and is never named by a path', async () => {
    const { stage, readFile } = await aStore()
    // One byte above the 20 MiB that this key allows.
    const large = { ...picture, bytes: Buffer.alloc(20 * 1024 * 1024 + 1) }

    await expect(stage('cloud-composer-v1', large)).rejects.toThrow('草稿附件超过 20 MiB。')
    await expect(stage(chat, { ...picture, bytes: Buffer.alloc(0) })).rejects.toThrow('附件无效或超过 128 MiB 限制。')
    // An id has no dots or slashes, so this is refused before any path is made from it.
    await expect(readFile({ __vrdFileRef: '../direct-1.encrypted' })).rejects.toThrow('无效的附件引用。')
  })
})

describe('a pending operation can be repeated or closed, but neither altered nor pushed aside', () => {
  const id = 'operation-0001'
  const otherId = 'operation-0002'
  // `name` makes it possible to have the same id with another body.
  const operation = (operation_id: string, name = 'a') => ({ path: '/', method: 'POST', body: { operation_id, name } })

  test('on a plan', async () => {
    const { write, clear } = await aStore()
    const key = 'plans-cloud-pending-v1'
    await write(key, operation(id))

    // Only the bodies are compared for a plan, so a field beside the body may change.
    await write(key, { ...operation(id), attempts: 2 })
    await refusedWith('PLAN_IDEMPOTENCY_CONFLICT', write(key, operation(id, 'b')))
    await refusedWith('PLAN_OPERATION_PENDING', write(key, operation(otherId)))
    await refusedWith('PLAN_OPERATION_PENDING', write(key, { cleared_operation_id: otherId }))
    await refusedWith('INVALID_INPUT', write(key, {}))
    // Even the right id doesn't help: this key is closed by writing a `cleared_operation_id`, not
    // by a clear.
    await refusedWith('INVALID_INPUT', clear(key, id))
    await write(key, { cleared_operation_id: id })
    await write(key, operation(otherId))
  })

  test('in the cloud, across both of its keys', async () => {
    const { write, clear } = await aStore()
    const computer = 'cloud-computer-pending-v1'
    const sidebar = 'cloud-sidebar-operation-v1'
    // A sidebar operation has its id at the top level, the other kind has it in its body.
    const creation = { id: otherId, kind: 'session.create', target: { computerId: 'c'.repeat(32), projectId: 'p' } }
    await write(computer, operation(id))

    // Here the whole record must be the same, not just the body.
    await write(computer, operation(id))
    await refusedWith('CLOUD_IDEMPOTENCY_CONFLICT', write(computer, operation(id, 'b')))
    await refusedWith('CLOUD_OPERATION_PENDING', write(computer, operation(otherId)))
    await refusedWith('CLOUD_OPERATION_PENDING', write(sidebar, creation))
    await refusedWith('CLOUD_OPERATION_PENDING', clear(computer, otherId))
    await refusedWith('INVALID_INPUT', clear(computer))
    await clear(computer, id)
    await write(sidebar, creation)
    // The block works in the other direction too, now that the sidebar holds the one place.
    await refusedWith('CLOUD_OPERATION_PENDING', write(computer, operation(id)))
  })
})

test('the window changes plans but no decisions, and nothing once the cloud has taken over', async () => {
  const { store, write, clear } = await aStore()
  const key = 'plans-workspace-v1'
  const heard: unknown[] = []
  store.onPlansChange(workspace => heard.push(workspace))
  const proposalDecisions = { first: 'cancelled' }

  await store.updatePlans(() => ({ value: { plans: [], proposalDecisions }, result: null }))
  // The changed decision is dropped without an error, and the stored 'cancelled' stays.
  await write(key, { plans: ['daily'], proposalDecisions: { first: 'confirmed' } })
  await clear(key)
  // `last` is what was stored before this update, so it shows what the clear left behind: no
  // plans, but the decisions.
  const last = await store.updatePlans(stored => ({ value: { cloudAuthority: {} }, result: stored }))

  // Four changes were heard; the slice takes the second and the third, which are the write and the
  // clear.
  expect(heard.slice(1, 3)).toEqual([{ plans: ['daily'], proposalDecisions }, last])
  expect(last).toEqual({ plans: [], proposalDecisions })
  await refusedWith('PLAN_CLOUD_AUTHORITY', clear(key))
})

test('of two changes to the same project organisation one wins, and a spoilt one is never saved over', async () => {
  const { sealer, store, overwrite } = await aStore()
  const create = (id: string) => store.projectOrganization({ kind: 'space.create', expectedRevision: 0, id, name: id })

  // Both expect revision 0 and are queued together. 'a' runs first and moves the revision on, so
  // 'b' is out of date by its turn.
  const [first] = await Promise.all([
    create('a'),
    expect(create('b')).rejects.toThrow('项目分组已更新，请刷新后重试。'),
  ])

  expect(await store.projectOrganization({ kind: 'read' })).toEqual(first)
  // This opens and parses, so only the validation of the stored value can catch it.
  await overwrite('project-organization-v1', await sealer.encrypt('{"revision":0}'))
  await refusedWith('INVALID_DATA', create('c'))
})
