/*
 * Drives the folder tree through its HTTP routes and checks what an account may see, change or be
 * refused. Nodes are put in place directly with addFile and addFolder, then the action under test
 * goes through call, outcome or names. An outcome is the status, followed for a refusal by its
 * code. Expected byte totals follow from the names, since a file made by addFile holds its own
 * name as content.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { startServices } from '../../../tests/support/services.ts'
import { aDrive, aFile, aUser } from '../drive.fixture.ts'

test('a listing has folders first, and pages by a cursor that outlasts its node', async () => {
  const { owner } = await aDrive()
  // This name sorts after those of the files, so the first place in the listing can come from the
  // kind alone.
  const folder = owner.addFolder('z')
  for (const name of ['b.CSV', 'c', 'a.csv']) owner.addFile(name)
  owner.addFile('deep.csv', folder)
  const { items, next_cursor } = await owner.call('GET /nodes?limit=2')
  expect(items).toMatchObject([{ name: 'z' }, { name: 'a.csv', acl_revision: '1', owner: true }])
  // items[1] ends the first page, so the next page has to start after a node that the listing no
  // longer holds.
  await owner.call(`POST /nodes/${items[1].id}/recycle`)
  expect(await owner.call(`GET /nodes?limit=2&before=${next_cursor}`)).toMatchObject({
    items: [{ name: 'b.CSV' }, { name: 'c' }],
    next_cursor: null,
  })
  // The search ignores case, reaches into the folder z for deep.csv, and leaves out the recycled
  // a.csv.
  expect(await owner.names('recursive=true&kind=file&q=csv')).toEqual(['b.CSV', 'deep.csv'])
})

test.each(['2026/12/26', '..'])('the typed name %s is refused as a name', async name => {
  const { owner } = await aDrive()
  const outcomes = [
    await owner.outcome('POST /folders', { operation_id: randomUUID(), parent_id: null, name }),
    await owner.outcome(`PATCH /nodes/${owner.addFile('a')}`, { parent_id: null, name }),
  ]
  expect(outcomes).toEqual(['422 CLOUD_NAME_INVALID', '422 CLOUD_NAME_INVALID'])
})

test('a right holds for all beneath its folder until it is revoked, and the feed tells of both', async () => {
  const { services, owner, colleague, grant } = await aDrive()
  const folder = owner.addFolder('shared')
  const file = owner.addFile('a', folder)
  const news = () => services.office.changes.page({ accountId: colleague.id, domain: 'drive', after: 0 }).items.length
  expect(await colleague.outcome(`GET /nodes/${file}`)).toBe('404 CLOUD_NODE_NOT_FOUND')

  grant(folder, 'read')
  expect(await colleague.names('scope=shared')).toEqual(['shared'])
  const before = await colleague.call(`GET /nodes/${file}`)
  expect(await colleague.outcome('POST /uploads', aFile('b', 'b', folder))).toBe('403 CLOUD_PERMISSION_DENIED')
  grant(folder, 'write')
  expect((await colleague.call(`GET /nodes/${file}`)).acl_revision).not.toBe(before.acl_revision)
  const { node } = await colleague.call(`GET /nodes/${file}/acl`)
  expect(node).toEqual({ effective_permission: 'write', permission_source: 'inherited', inherited_from: 'shared' })
  // The space counts against the folder's owner, not the uploader: 1 byte for a and 2 for bb make
  // 3.
  colleague.addFile('bb', folder)
  expect((await owner.call('GET /usage')).stored_bytes).toBe(3)

  grant(folder, null)
  // Comes after the revocation and before the count, so news of it to the colleague would raise
  // the figure.
  owner.addFile('secret', folder)
  expect(news()).toBe(4)
  expect(await colleague.outcome(`POST /nodes/${file}/download`)).toBe('404 CLOUD_NODE_NOT_FOUND')
})

test('a change of rights happens once, and only on the revision that was read', async () => {
  const { services, owner, colleague } = await aDrive()
  const acl = `/nodes/${owner.addFile('a')}/acl`
  // Revision 1 is that of a new node. A case overrides just the fields it is about.
  const give = (key: string, changed = {}) =>
    owner.outcome(
      `POST ${acl}`,
      { user_id: colleague.id, permission: 'read', expected_revision: 1, ...changed },
      { 'idempotency-key': key },
    )
  // The two refusals and the grant after them share the key a, so a refused request does not use
  // up its key.
  expect(await give('a', { user_id: owner.id })).toBe('409 CLOUD_OWNER_ACL')
  expect(await give('a', { user_id: 999 })).toBe('404 CLOUD_USER_NOT_FOUND')
  expect(await give('a')).toBe('200')
  // The grant has raised the revision to 2, so this repeat with revision 1 succeeds as a replay.
  // Under the new key b the same body is a conflict.
  expect(await give('a')).toBe('200')
  expect(await give('a', { permission: 'write' })).toBe('409 IDEMPOTENCY_CONFLICT')
  expect(await give('b')).toBe('409 CLOUD_ACL_REVISION_CONFLICT')
  expect(services.effects('drive-right.changed')).toHaveLength(1)
  await owner.call(`DELETE ${acl}/${colleague.id}?expected_revision=2`, undefined, { 'idempotency-key': 'c' })
  expect(await owner.call(`GET ${acl}`)).toMatchObject({ items: [{ status: 'revoked' }], acl_revision: 3 })
})

test('a folder is made once, and not at all when one of its members is unknown', async () => {
  const { owner, colleague } = await aDrive()
  const folder = { operation_id: randomUUID(), parent_id: null, name: 'team' }
  const sharedWith = (user_id: number) => ({
    ...folder,
    sharing: { members: [{ user_id, permission: 'read' }], inherit: true },
  })
  // The same operation_id is used again below. Had the refusal left a folder or an operation
  // behind, the next request would meet a taken name or a conflict.
  expect(await owner.outcome('POST /folders', sharedWith(999))).toBe('404 CLOUD_USER_NOT_FOUND')
  const made = await owner.call('POST /folders', sharedWith(colleague.id))
  expect(await owner.call('POST /folders', sharedWith(colleague.id))).toEqual(made)
  expect(await colleague.names('scope=all')).toEqual(['team'])
})

test('a move that is refused moves nothing', async () => {
  const { owner, colleague, grant } = await aDrive()
  const outer = owner.addFolder('outer')
  const target = owner.addFolder('target')
  const inner = owner.addFolder('inner', outer)
  const free = owner.addFile('free')
  const taken = owner.addFile('taken')
  owner.addFile('taken', target)
  grant(outer, 'write')
  // In the first case one file could move and the other could not, so a move done node by node
  // would leave a trace. The colleague's right on outer reaches inner, so the refusals for inner
  // are about the destination.
  const cases = [
    [owner, [free, taken], target, '409 CLOUD_NAME_EXISTS'],
    [owner, [outer], inner, '409 CLOUD_FOLDER_CYCLE'],
    [owner, [outer, inner], target, '409 CLOUD_BATCH_NESTED'],
    [colleague, [inner], null, '403 CLOUD_MOVE_ROOT_OWNER'],
    [colleague, [inner], colleague.addFolder('own'), '403 CLOUD_PERMISSION_DENIED'],
    [colleague, [free], outer, '404 CLOUD_NODE_NOT_FOUND'],
  ] as const
  for (const [user, node_ids, parent_id, outcome] of cases) {
    expect(await user.outcome('PATCH /nodes/batch-move', { node_ids, parent_id })).toBe(outcome)
  }
  expect(await owner.names()).toEqual(['outer', 'target', 'free', 'taken'])
  await owner.call('PATCH /nodes/batch-move', { node_ids: [free], parent_id: target })
  await owner.call(`PATCH /nodes/${free}`, { name: 'moved', parent_id: target })
  expect(await owner.names(`parent_id=${target}`)).toEqual(['moved', 'taken'])
})

test('the recycle bin keeps the space until a folder is deleted for ever', async () => {
  const { owner } = await aDrive()
  const folder = owner.addFolder('folder')
  const kept = owner.addFile('kept', folder)
  const lost = owner.addFile('lost', folder)
  expect(await owner.outcome(`POST /nodes/${folder}/delete`)).toBe('404 CLOUD_NODE_NOT_FOUND')
  // The file goes first: recycled on its own, it gets its own entry in the bin, while lost just
  // disappears with the folder.
  for (const id of [kept, folder]) await owner.call(`POST /nodes/${id}/recycle`)
  expect(await owner.names('status=recycled')).toEqual(['folder', 'kept'])
  expect(await owner.outcome(`GET /nodes/${lost}`)).toBe('404 CLOUD_NODE_NOT_FOUND')
  // A recycled node does not hold its name, so a new folder can take it and then blocks the
  // restore.
  owner.addFolder('folder')
  expect(await owner.outcome(`POST /nodes/${folder}/restore`)).toBe('409 CLOUD_NAME_EXISTS')
  expect((await owner.call('GET /usage')).stored_bytes).toBe(8)

  // Frees the 4 bytes of lost, but spares kept, which then comes back at the top level because its
  // folder is gone.
  await owner.call(`POST /nodes/${folder}/delete`)
  await owner.call(`POST /nodes/${kept}/restore`)
  expect(await owner.names()).toEqual(['folder', 'kept'])
  expect((await owner.call('GET /usage')).stored_bytes).toBe(4)
})

test('the trial account has a folder of its colleague to write in and one to read', async () => {
  // The sample data is itself under test here, so aDrive is not used.
  const services = await startServices({ samples: ['collaboration', 'drive'] })
  const trial = aUser(services, services.trial)
  const { items } = await trial.call('GET /nodes?scope=shared')
  expect(items).toMatchObject([{ effective_permission: 'read' }, { effective_permission: 'write' }])
  expect((await trial.call('GET /acl-candidates?q=周远&limit=10')).items).toMatchObject([{ name: '周远' }])
  expect((await trial.call('GET /acl-candidates?q=1380000&limit=10')).items).toEqual([])
})
