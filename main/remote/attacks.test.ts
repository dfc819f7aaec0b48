/*
 * Sends a host the requests that a phone or a cloud computer could send, and expects a refusal
 * wherever one points outside the open folder. A shared set-up puts a second folder with a secret
 * beside it, and hands out the paths and session ids that must be refused. Valid requests are
 * mixed in, so that a refusal can't come from a host that refuses everything. The first three
 * tests end by checking that the neighbour is unchanged and no turn began. The last is about time:
 * access ends while an operation is still queued.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { RemoteQuery, RemoteScope } from '../../common/remote/index.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { anExchange } from '../../tests/support/scripted-runtime/index.ts'
import type { PhoneOperation } from '../../tests/support/services/phone.ts'
import { aHost } from './host.fixture.ts'

const secret = 'not for the phone'

/** Beside the open folder lies another project, whose name begins alike. Links lead there. */
async function aHostWithNeighbour(scope: Partial<RemoteScope> = {}) {
  const host = await aHost(scope)
  const { folder, runtime, projectId, addSession } = host
  // The open folder's path is the start of this one, so a check by string prefix alone would take
  // it to be inside.
  const outside = `${folder}-private`
  await mkdir(join(outside, 'deeper'), { recursive: true })
  await mkdir(join(folder, 'plates'))
  // The name begins with a dot, so a directory listing leaves it out. `door` is left out for its
  // real path, and only `plates` remains.
  await mkdir(join(folder, '.git'))
  await writeFile(join(outside, 'secret.txt'), secret)
  await writeFile(join(folder, 'notes.txt'), 'open')
  await symlink(outside, join(folder, 'door'))
  await symlink(join(outside, 'secret.txt'), join(folder, 'link.txt'))
  const foreignProject = runtime.addProject({ name: 'private', roots: [{ path: outside }] }).id
  const thread = (given: object) => runtime.addThread({ cwd: outside, turns: [anExchange(secret)], ...given }).id
  const own = addSession('公开')
  // The first three run outside the folder, the third by way of the link. The fourth runs inside
  // it but is the child of another thread. The last two name no thread, though `__proto__` would
  // find something in a lookup on a plain object.
  const closedSessions = [
    thread({ projectId: foreignProject }),
    thread({ projectId }),
    thread({ projectId, cwd: join(folder, 'door') }),
    thread({ projectId, cwd: folder, parentThreadId: own }),
    'unknown',
    '__proto__',
  ]
  // Four ways out: climbing, an absolute path, a linked folder and a linked file.
  const escapes = ['../cells-private/secret.txt', join(outside, 'secret.txt'), 'door/secret.txt', 'link.txt']

  async function expectUntouched() {
    expect((await readdir(outside, { recursive: true })).sort()).toEqual(['deeper', 'secret.txt'])
    expect(await readFile(join(outside, 'secret.txt'), 'utf8')).toBe(secret)
    const answers = JSON.stringify(host.relay.posts.filter(({ path }) => path.endsWith('/content')))
    // File contents travel as base64, so the plain text alone would miss a leak. The encoded form
    // is comparable because the reads start at offset 0.
    for (const form of [secret, btoa(secret)]) expect(answers).not.toContain(form)
    expect(host.turnsStarted()).toBe(0)
  }
  return { ...host, outside, foreignProject, own, closedSessions, escapes, expectUntouched }
}

test('no read leaves the project', async () => {
  const { ask, askResource, own, closedSessions, escapes, catalog, foreignProject, expectUntouched } =
    await aHostWithNeighbour()
  const chunk = (path: string) => ({ kind: 'files.chunk', offset: 0, path })
  expect((await askResource(own, chunk('notes.txt'))).bytes).toBe(btoa('open'))
  // `link.txt` lies in the folder too, but its target doesn't, so it is missing here.
  expect((await ask({ session_id: own })).files).toEqual([{ name: 'notes.txt', text: 'open' }])

  // `notes.txt` itself may be read, so the `files.read` entry tests the kind of the query and not
  // its path.
  const queries = [
    ...escapes.map(chunk),
    { kind: 'files.list', offset: 0, path: 'door' },
    { ...chunk('secret.txt'), project_id: foreignProject },
    { kind: 'files.read', offset: 0, path: 'notes.txt' },
    { kind: 'image', offset: 0, item_id: '../../secret' },
  ]
  for (const query of queries)
    expect(await askResource(own, query), JSON.stringify(query)).toHaveProperty('unavailable')
  for (const session_id of closedSessions) {
    expect(await ask({ session_id }), session_id).toHaveProperty('unavailable')
    expect(await askResource(session_id, chunk('secret.txt')), session_id).toHaveProperty('unavailable')
  }
  // Without the cloud scope `answerRead` passes over `query` and answers with an ordinary page,
  // which has no nodes.
  expect(await ask({ session_id: own, query: { kind: 'agents' } })).not.toHaveProperty('nodes')
  expect(await catalog('projects')).toMatchObject([{ name: 'cells' }])
  expect((await catalog('sessions')).map(it => it.project_id)).not.toContain(foreignProject)
  await expectUntouched()
})

test("nor do a cloud computer's queries and saves", async () => {
  const { ask, deliver, own, closedSessions, escapes, foreignProject, expectUntouched } = await aHostWithNeighbour({
    cloud: true,
  })
  // Each is asked within the session that is open, so the refusal has to come from the path,
  // project or thread in the query.
  const queries: RemoteQuery[] = [
    ...escapes.map(path => ({ kind: 'files.read', path }) as const),
    { kind: 'files.read', path: 'secret.txt', project_id: foreignProject },
    { kind: 'agent.history', thread_id: closedSessions[0] },
    { kind: 'image', thread_id: closedSessions[0], item_id: 'i', offset: 0 },
  ]
  for (const query of queries) {
    expect(await ask({ session_id: own, query }), JSON.stringify(query)).toHaveProperty('unavailable')
  }
  const save = { kind: 'files.save', session_id: own, file_text: 'changed' } as const
  expect((await deliver({ ...save, path: 'notes.txt', version: sha256Hex('open') })).status).toBe('applied')
  for (const path of escapes) {
    // The version is the true hash of the secret file, so a stale version can't be the cause of
    // the refusal.
    expect((await deliver({ ...save, path, version: sha256Hex(secret) })).status, path).toBe('rejected')
  }
  await expectUntouched()
})

test('no operation leaves the open folder', async () => {
  const { deliver, own, outside, folder, closedSessions, escapes, foreignProject, expectUntouched } =
    await aHostWithNeighbour()
  const listing = (await deliver({ kind: 'directory.list' })).result
  expect(listing).toMatchObject({ items: [{ name: 'plates' }], parent_ref: null, path_input: false })
  // A genuine signature, to be put behind a path that it wasn't made for.
  const [, signature] = listing.directory_ref.split('.')
  // This host signs with another token, so its references are well formed but don't verify on the
  // first host.
  const elsewhere = await aHost({ workspace: outside, host_token: 'b'.repeat(64) })
  const references = [
    `${Buffer.from(outside).toString('base64url')}.${signature}`,
    (await elsewhere.deliver({ kind: 'directory.list' })).result.directory_ref,
    `${listing.directory_ref}.x`,
    'no-dot',
  ]
  // Four references and five typed paths make nine places, and each is tried for listing and for
  // creating a project.
  const places = [
    ...references.map(directory_ref => ({ directory_ref })),
    ...[outside, dirname(folder), join(folder, 'door'), '~/..', '~/door/deeper'].map(it => ({ directory_path: it })),
  ]
  const attacks: PhoneOperation[] = [
    ...places.map(place => ({ kind: 'directory.list', ...place }) as const),
    ...places.map(place => ({ kind: 'project.create', name: 'x', ...place }) as const),
    { kind: 'project.create', name: '../cells-private/x' },
    { kind: 'session.create', project_id: foreignProject },
    ...closedSessions.map(session_id => ({ kind: 'session.send', session_id, text: '做' }) as const),
    ...escapes.map(path => ({ kind: 'files.rename', session_id: own, path, target: `${path}.taken` }) as const),
    { kind: 'files.rename', session_id: own, path: 'notes.txt', target: 'door/notes.txt' },
  ]
  // `failureReceipt` gives `rejected` here only for a `DesktopError`. An unforeseen failure would
  // be `uncertain` and fail the test.
  for (const attack of attacks) expect((await deliver(attack)).status, JSON.stringify(attack)).toBe('rejected')
  await expectUntouched()
})

test.each(['off', 'another account'])('an operation that waits its turn does not start after %s', async change => {
  const { deliver, manager, relay, world, addSession, turnsStarted, journalPath, runtimeOfBob } = await aHost()
  const session_id = addSession('公开')
  // Occupies the queue, so that the send is written down as prepared but has to wait while access
  // is withdrawn.
  const ahead = manager.context.queue.run(async () => {
    await expect.poll(() => readFile(journalPath, 'utf8')).toContain('prepared')
    // The operation joins the queue once that write has returned.
    await deliver({ kind: 'directory.list' })
    if (change === 'off') relay.isLive = false
    else {
      world.accountKey = 'bob'
      world.revision = 2
    }
  })
  await Promise.allSettled([deliver({ operation_id: 'op', kind: 'session.send', session_id, text: '做' }), ahead])
  // `allSettled` hides a failure in the set-up, so this second wait brings it out.
  await ahead
  expect(JSON.parse(await readFile(journalPath, 'utf8')).op.receipt.status).toBe('rejected')
  expect(turnsStarted()).toBe(0)
  // The operation must not pass to the new account's runtime either.
  expect(runtimeOfBob.requests('turn/start').length).toBe(0)
})
