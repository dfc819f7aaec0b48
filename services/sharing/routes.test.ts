/*
 * Tests the sharing routes through whole requests: preparing a snapshot, publishing it, reading,
 * forwarding, merging and saving copies, with the refusals along the way. Each test builds its own
 * scene with `aScene`, so none depends on what another left behind. The scene gives ann a small
 * folder tree and adds helpers that chain: `librarySnapshot` prepares a snapshot through `finish`,
 * `deliver` shares and publishes it, and `toBob` does both for a single file. Outcomes are
 * compared as a status, followed by a code where the request is refused.
 */
import { expect, test } from 'vitest'
import { sampleFiles } from '../../tests/support/services/messenger.ts'
import { outcomeOf } from '../answers.fixture.ts'
import { aMessenger, pathOf } from '../collaboration/messenger.fixture.ts'
import { dayMs, isoTime } from '../store/durations.ts'
import { newId, sha256 } from '../store/tokens.ts'

type Scene = Awaited<ReturnType<typeof aScene>>
type Person = Awaited<ReturnType<typeof aMessenger>>['ann']

/**
 * The title holds characters that a folder name does not keep: saved to a drive, it becomes `结果_
 * a_b_`.
 */
const wording = { title: '结果: a/b?', note: '' }
const everything = { allow_download: true, allow_forward: true, allow_save_copy: true }

async function aScene() {
  const made = await aMessenger()
  const { services, messenger, ann, bob } = made
  const { folders, uploads } = services.office.drive
  const folderId = folders.create(ann.id, { name: '数据' }).id
  const rawId = folders.create(ann.id, { name: '原始', parentId: folderId }).id
  // Each file's content is its own name, so a download shows which file was served.
  for (const name of ['a.csv', 'b.csv']) uploads.saveFile(ann.id, { name, bytes: Buffer.from(name), parentId: rawId })

  async function deliver(sender: Person, snapshot_id: string, to: { id: number }, terms: object = everything) {
    const recipient = { recipient_type: 'friend', recipient_id: messenger.befriend(sender, to) }
    // `terms` comes last and overrides the defaults. Passing `{}` leaves copying and downloading
    // off and names no permission to forward or save.
    const body = { snapshot_id, ...recipient, allow_copy: false, allow_download: false, expires_at: null, ...terms }
    const { delivery_id } = await sender.call('POST /shares', body)
    const { message_id } = await sender.call(`POST /shares/${delivery_id}/publish`, {})
    return { path: `/shares/${delivery_id}`, message_id }
  }

  /** Takes a preparation or a copy through all its steps, each of them twice. */
  async function finish(person: Person, path: string, { total }: { total: number }) {
    let state = { total, next_index: 0, snapshot_id: '', folder_id: '' }
    // `step >> 1` sends each index twice: for a total of 2 it gives 0, 0, 1, 1, and `next_index`
    // has to read 1, 1, 2, 2. A repeated request must not move the work on.
    for (let step = 0; step < 2 * total; step++) {
      state = await person.call(`POST ${path}/next`, { expected_index: step >> 1 })
      expect(state.next_index).toBe((step >> 1) + 1)
    }
    return state
  }

  // Follows the client's order: the source listing supplies the revision and the entry ids, and
  // both go into the request that begins the snapshot.
  async function librarySnapshot(objects: object[], isChosen = (_entry: { path?: string }) => true) {
    const { revision, entries } = await ann.call('POST /snapshots/library-source', { objects })
    const entry_ids = entries.filter(isChosen).map(({ id }: { id: string }) => id)
    const begun = await ann.call('POST /snapshots/library-objects', { objects, entry_ids, revision, ...wording })
    return (await finish(ann, `/snapshots/${begun.snapshot_id}/library-objects`, begun)).snapshot_id
  }

  // Chooses only `a.csv`, leaving `b.csv` beside it to show that unchosen entries stay out.
  const oneFile = () =>
    librarySnapshot([{ kind: 'cloud_folder', id: folderId }], ({ path }) => path === '数据/原始/a.csv')
  const toBob = async (terms?: object) => deliver(ann, await oneFile(), bob, terms)
  return { ...made, folderId, deliver, finish, librarySnapshot, toBob }
}

test('a share is a copy of what was chosen, which only its conversation can read', async () => {
  const { services, messenger, ann, bob, eve, direct, folderId, toBob } = await aScene()
  // Watching starts before the share is made, so that the change it causes is caught.
  const changes = await bob.watch()
  const { path, message_id } = await toBob()
  // With the source folder deleted for good, whatever bob reads below has to come from the
  // snapshot.
  services.office.drive.folders.recycle(ann.id, folderId)
  services.office.drive.folders.delete(ann.id, folderId)
  expect(await changes()).toEqual([`direct updated ${message_id}`])
  expect(messenger.unreadCount(direct, bob)).toBe(1)
  const { entries, files } = await bob.call(`GET ${path}/content`)
  // The parent folders are listed although only the file was chosen.
  expect(entries.map((entry: { path: string }) => entry.path)).toEqual(['数据', '数据/原始', '数据/原始/a.csv'])
  const file = `GET ${path}/files/${files[0].artifact_id}`
  expect(await (await bob.request(file)).text()).toBe('a.csv')
  // Eve has no part in the conversation, and bob may read the share but not revoke it. The set
  // shrinks to one entry only if all three get the same answer.
  const refusals = [eve.outcome(file), eve.outcome(`GET ${path}/content`), bob.outcome(`POST ${path}/revoke`, {})]
  expect(new Set(await Promise.all(refusals))).toEqual(new Set(['404 SHARE_NOT_FOUND']))
})

/**
 * Each row holds a name, the act that ends the share and the refusal expected afterwards. The
 * clock moves two days because the share lasts one.
 */
const endings: [string, (scene: Scene, share: { path: string; message_id: string }) => unknown, string][] = [
  ['it is revoked', ({ ann }, { path }) => ann.call(`POST ${path}/revoke`, {}), '410 SHARE_REVOKED'],
  ['it expires', ({ services }) => services.advanceClock(2 * dayMs), '410 SHARE_EXPIRED'],
]

test.each(endings)('when %s, a share also ends where it was forwarded or merged', async (_name, end, refusal) => {
  const scene = await aScene()
  const { messenger, bob, eve, direct, deliver, finish, toBob } = scene
  const share = await toBob({ ...everything, expires_at: isoTime(Date.now() + dayMs) })
  const choice = { message_ids: [share.message_id] }
  const { revision } = await bob.call(`POST ${pathOf(direct)}/forward-source`, choice)
  const target = { target_kind: 'friend', target_id: messenger.befriend(bob, eve) }
  const batch = await bob.call(`POST ${pathOf(direct)}/forward-batches`, { ...choice, revision, note: '', ...target })
  await finish(bob, `/direct-forward-batches/${batch.batch_id}`, batch)
  const [card] = (await eve.call(`GET ${pathOf(messenger.direct(bob, eve))}/messages`)).items
  // The card is forwarded by bob but still names ann's nickname, since the origin stays with the
  // first author.
  expect(card).toMatchObject({ message_type: 'share_card', body: wording.title, forwarded_from: { author: '安然' } })
  // The revision from before the forwarding still fits, as sending a copy leaves the source
  // message unchanged.
  const begun = await bob.call(`POST ${pathOf(direct)}/snapshot`, { ...choice, revision, ...wording })
  await finish(bob, `/snapshots/${begun.snapshot_id}/direct-record`, begun)
  // This outer share does not grant saving a copy, yet the share nested in it can be saved below.
  const merged = await deliver(bob, begun.snapshot_id, eve, { allow_download: true })

  // A function, so that the same four reads can run before and after the share ends: the original,
  // the forwarded card, the nested content and a copy of it.
  const reads = () =>
    Promise.all([
      bob.outcome(`GET ${share.path}/content`),
      eve.outcome(`GET /shares/${card.share_delivery_id}/content`),
      eve.outcome(`GET ${merged.path}/nested/0/content`),
      eve.outcome(`POST ${merged.path}/library-copy`, { nested_path: '0' }),
    ])
  expect(await reads()).toEqual(['200', '200', '200', '200'])
  await end(scene, share)
  expect(await reads()).toEqual([refusal, refusal, refusal, refusal])
  // The merged record has a share of its own, which has not ended. Only what is nested in it is
  // closed.
  expect(await eve.outcome(`GET ${merged.path}/content`)).toBe('200')
})

test('each permission is checked, and a recalled card opens nothing', async () => {
  const { messenger, ann, bob, direct, toBob } = await aScene()
  const { path, message_id } = await toBob({})
  const { files } = await bob.call(`GET ${path}/content`)
  expect(await bob.outcome(`GET ${path}/files/${files[0].artifact_id}`)).toBe('403 SHARE_PERMISSION_DENIED')
  // Asked for as an image, the CSV file is not found, rather than refused for want of permission.
  expect(await bob.outcome(`GET ${path}/images/${files[0].artifact_id}`)).toBe('404 SHARE_FILE_NOT_FOUND')
  expect(await bob.outcome(`POST ${path}/library-copy`, { nested_path: '' })).toBe('403 SHARE_PERMISSION_DENIED')
  const choice = { message_ids: [message_id] }
  const { revision, items, issues } = await bob.call(`POST ${pathOf(direct)}/forward-source`, choice)
  expect(items).toEqual([])
  expect(issues).toEqual([{ message_id, code: 'FORWARD_FORBIDDEN' }])
  const merging = { ...choice, revision, ...wording }
  // The revision matches, but `requireUnchanged` also refuses a selection with any issue, here the
  // card that may not be forwarded.
  expect(await bob.outcome(`POST ${pathOf(direct)}/snapshot`, merging)).toBe('409 SHARE_SOURCE_CHANGED')
  messenger.recall(direct, ann, message_id)
  expect(await bob.outcome(`GET ${path}/content`)).toBe('404 SHARE_NOT_FOUND')
})

test('a folder is published only when every file has arrived as it was announced', async () => {
  const { services, ann, bob, eve, deliver } = await aScene()
  // The announced size and digest are those of the three bytes `1,2`.
  const entry = { id: newId('entry'), path: 'a.csv', kind: 'file', size_bytes: 3, content_sha256: sha256('1,2') }
  const announce = (path: string) => ({
    schema_version: 'vrd.local-files-snapshot/v1',
    ...wording,
    entries: [{ ...entry, path }],
  })
  // A path that climbs out of the folder is refused with the request itself, before a snapshot
  // exists.
  expect(await ann.outcome('POST /snapshots/local-files', announce('../a.csv'))).toBe('422 REQUEST_INVALID')
  const { snapshot_id } = await ann.call('POST /snapshots/local-files', announce('a.csv'), 'key')
  const path = `/snapshots/${snapshot_id}/local-files`
  const upload = ({ token }: Person, text: string) =>
    outcomeOf(
      services.request(`POST /api/v1/collaboration${path}/${entry.id}`, {
        token,
        body: new Blob([text]),
        headers: { 'idempotency-key': 'key', 'content-type': 'application/octet-stream' },
      }),
    )
  // `1,3` has the announced size of 3 bytes, so only the digest can tell it apart.
  expect(await upload(ann, '1,3')).toBe('422 SHARE_FILE_MISMATCH')
  expect(await upload(eve, '1,2')).toBe('404 SNAPSHOT_NOT_FOUND')
  // The mismatched upload did not count as arrived, so the snapshot can be neither finalized nor
  // shared yet.
  expect(await ann.outcome(`POST ${path}/finalize`, {}, 'key')).toBe('409 SNAPSHOT_NOT_READY')
  await expect(deliver(ann, snapshot_id, bob)).rejects.toThrow('SNAPSHOT_NOT_READY')
  await upload(ann, '1,2')
  // Repeating the announcement under the same key leads back to the same snapshot and lists what
  // has arrived, which lets a client resume.
  expect((await ann.call('POST /snapshots/local-files', announce('a.csv'), 'key')).uploaded).toEqual([entry.id])
  expect((await ann.call(`POST ${path}/finalize`, {}, 'key')).status).toBe('active')
})

test("a paper is saved with its file into the recipient's literature and drive, if there is room", async () => {
  const { services, ann, bob, deliver, finish, librarySnapshot } = await aScene()
  const { papers, drive } = services.office
  const ids = { doi: '10.1/x', pmid: '', pmcid: '', arxiv_id: '' }
  const id = papers.create(ann.id, { title: 'OxyR', authors: ['Ito'], year: null, journal: '', abstract: '', ...ids })
  papers.files.link(ann.id, id, drive.uploads.saveFile(ann.id, sampleFiles.pdf('oxyr.pdf')).id)
  // The note is ann's own, and the content bob receives must not contain it.
  papers.saveNote(id, { content_text: '私人笔记', version: 0 })
  const { path } = await deliver(ann, await librarySnapshot([{ kind: 'literature', id }]), bob)
  expect(JSON.stringify(await bob.call(`GET ${path}/content`))).not.toContain('私人笔记')

  // Room of 1 is too little for the PDF, so the copy is refused when it is requested, before any
  // step runs. With 100,000 the same request goes through.
  drive.quota.leaveFree(bob.id, 1)
  expect(await bob.outcome(`POST ${path}/library-copy`, { nested_path: '' })).toBe('409 CLOUD_QUOTA_EXCEEDED')
  drive.quota.leaveFree(bob.id, 100_000)
  const copy = await bob.call(`POST ${path}/library-copy`, { nested_path: '' })
  const { folder_id } = await finish(bob, `/library-copies/${copy.copy_id}`, copy)
  // The subtree includes the new folder itself, named after the title with `:`, `/` and `?`
  // replaced by `_`.
  expect(
    drive.nodes
      .subtree(folder_id)
      .map(({ name }) => name)
      .sort(),
  ).toEqual(['oxyr.pdf', '结果_ a_b_'])
  const { items } = papers.page(bob.id, { favorite_only: false, page: 1 })
  expect(items).toMatchObject([{ title: 'OxyR', ...ids, files: [{ name: 'oxyr.pdf' }] }])
})

test("another account's ids lead nowhere, not even for the recipient", async () => {
  const { messenger, ann, bob, eve, direct, folderId, deliver, librarySnapshot } = await aScene()
  const objects = [{ kind: 'cloud_folder', id: folderId }]
  const snapshotId = await librarySnapshot(objects)
  const share = await deliver(ann, snapshotId, bob)
  const chat = pathOf(direct)
  const choice = { message_ids: [share.message_id] }
  const { revision } = await ann.call(`POST ${chat}/forward-source`, choice)
  const toBob = { ...choice, revision, note: '', target_kind: 'friend', target_id: messenger.befriend(ann, bob) }
  // Ann begins a batch and a copy of her own, so the attempts below use ids that exist and fail
  // only because of who asks.
  const batch = `/direct-forward-batches/${(await ann.call(`POST ${chat}/forward-batches`, toBob)).batch_id}`
  const copy = `/library-copies/${(await ann.call(`POST ${share.path}/library-copy`, { nested_path: '' })).copy_id}`
  const step = { expected_index: 0 }
  const attempts: [route: string, body?: object][] = [
    ['POST /snapshots/library-source', { objects }],
    [`GET /snapshots/${snapshotId}/library-objects`],
    [`POST /snapshots/${snapshotId}/revoke`, {}],
    [`GET ${share.path}/publication`],
    [`POST ${share.path}/publish`, {}],
    [`GET ${share.path}/nested/0/content`],
    ...[batch, copy].flatMap((path): typeof attempts => [
      [`GET ${path}`],
      [`POST ${path}/next`, step],
      [`POST ${path}/cancel`, {}],
    ]),
  ]
  for (const person of [bob, eve]) {
    // The code differs between routes, so the pattern asks just for a 404 ending in `NOT_FOUND`.
    // Passing `route` names the failing attempt.
    for (const [route, body] of attempts) expect(await person.outcome(route, body), route).toMatch(/^404 .*NOT_FOUND$/)
  }
  await expect(deliver(bob, snapshotId, eve)).rejects.toThrow('SNAPSHOT_NOT_FOUND')
  expect(await eve.outcome(`POST ${chat}/forward-source`, choice)).toBe('403 CONVERSATION_FORBIDDEN')
  // This friendship is between bob and eve, so ann cannot send to it although its id is real.
  const toStrangers = { ...toBob, target_id: messenger.befriend(bob, eve) }
  expect(await ann.outcome(`POST ${chat}/forward-batches`, toStrangers)).toBe('403 FRIENDSHIP_REQUIRED')
  // Eve may read her own conversation with bob, but an id from ann's conversation finds no message
  // there.
  const elsewhere = await eve.call(`POST ${pathOf(messenger.direct(bob, eve))}/forward-source`, choice)
  expect(elsewhere.items).toEqual([])
})

test('a share in a group ends for whoever has left it', async () => {
  const { messenger, ann, bob, folderId, librarySnapshot } = await aScene()
  const group = messenger.group('课题组', ann, bob)
  // Made without `deliver`, which addresses friends only and publishes at once; here the
  // unpublished state is checked first.
  const { delivery_id } = await ann.call('POST /shares', {
    snapshot_id: await librarySnapshot([{ kind: 'cloud_folder', id: folderId }]),
    recipient_type: 'research_group',
    recipient_id: group.id,
    allow_copy: false,
    expires_at: null,
    ...everything,
  })
  const read = () => bob.outcome(`GET /shares/${delivery_id}/content`)
  expect(await read()).toBe('404 SHARE_NOT_FOUND')
  await ann.call(`POST /shares/${delivery_id}/publish`, {})
  // Begun while bob is still a member, so the step after his removal shows that access is checked
  // again as the copy proceeds.
  const { copy_id } = await bob.call(`POST /shares/${delivery_id}/library-copy`, { nested_path: '' })
  messenger.removeFrom(group, ann, bob)
  expect(await read()).toBe('404 SHARE_NOT_FOUND')
  expect(await bob.outcome(`POST /library-copies/${copy_id}/next`, { expected_index: 0 })).toBe('404 SHARE_NOT_FOUND')
})

// Being able to read or write another's folder is not enough to share it; only `manage` is.
test.each([
  ['read', '403 CLOUD_PERMISSION_DENIED'],
  ['write', '403 CLOUD_PERMISSION_DENIED'],
  ['manage', '200'],
] as const)("sharing another's folder with the right to %s it: %s", async (permission, outcome) => {
  const { services, ann, bob, folderId } = await aScene()
  services.office.drive.grants.change(ann.id, folderId, { userId: bob.id, permission })
  const objects = [{ kind: 'cloud_folder', id: folderId }]
  expect(await bob.outcome('POST /snapshots/library-source', { objects })).toBe(outcome)
})
