/*
 * Tests the whole way of a drag, from preparing a source through starting it to dropping,
 * recalling and cleaning up, against local services and real folders. `aDragOut` builds the object
 * under test with a temporary project and two conversations, and returns short helpers for it.
 * Time is moved by setting `clock.aheadMs`, so validity, leases and idle times pass without
 * waiting. Downloads are counted, held or answered wrongly at the service, which shows when a
 * request was made and what a failure leaves behind.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, symlink, truncate, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { DragSource } from '../../../common/drive/index.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { TestMessenger } from '../../../tests/support/services/messenger.ts'
import { faults } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { failureOf } from '../../account/account.fixture.ts'
import { aDriveAccount } from '../drive.fixture.ts'
import { FileDragOut } from './file-drag-out.ts'

const page = 1
const download = /\/download$/

async function aDragOut() {
  const made = await aDriveAccount()
  const { services, root } = made
  const project = await temporaryFolder()
  const sharingPath = async (_id: string, relativePath: string) => ({
    root: project,
    path: join(project, relativePath),
  })
  const drags = new FileDragOut({ ...made, projectFiles: { sharingPath } })
  onTestFinished(() => drags.close())
  const prepare = async (source: DragSource, passive = false) => (await drags.prepare({ source, passive }, page)).ticket
  async function drag(ticket: string, pageId = page): Promise<string> {
    // Stays empty unless `start` gets as far as beginning the drag.
    let dragged = ''
    await drags.start(ticket, pageId, path => (dragged = path))
    return dragged
  }

  async function aProjectFile(relativePath: string) {
    await mkdir(dirname(join(project, relativePath)), { recursive: true })
    await writeFile(join(project, relativePath), 'a,b')
    return { kind: 'project-file', projectId: 'project', relativePath } as const
  }

  const messenger = new TestMessenger(services)
  const colleague = services.addAccount()
  const talks = {
    direct: messenger.direct(services.trial, colleague),
    group: messenger.group('组', colleague, services.trial),
  }
  function anAttachment(conversationKind: 'direct' | 'group' = 'direct', bytes = Buffer.from('acgt')) {
    const talk = talks[conversationKind]
    const messageId = messenger.send(talk, colleague, { name: '序列.fasta', type: 'text/plain', bytes })
    const source = { kind: 'collaboration-file', conversationKind, conversationId: talk.id, messageId } as const
    return { source, recall: () => messenger.recall(talk, colleague, messageId) }
  }
  // Folders lie two levels down, under one named after the account. Names of one part are accounts
  // and names of three are the downloaded files, so neither is counted.
  const folders = async () => (await readdir(root, { recursive: true })).filter(name => name.split('/').length === 2)
  return { ...made, drags, project, prepare, drag, aProjectFile, anAttachment, folders }
}

test('a ticket starts a drag only for its page, in its time and until it is released', async () => {
  const { drags, clock, project, prepare, drag, aProjectFile } = await aDragOut()
  const source = await aProjectFile('data/a.csv')
  const [released, late] = await Promise.all([prepare(source), prepare(source)])
  expect(await drag(released)).toBe(join(project, 'data/a.csv'))
  // The refusal for the wrong page must not be mistaken for expiry: `late` is still within its
  // twelve seconds here.
  expect(await failureOf(drag(late, page + 1))).toMatch('DRAG_EXPIRED')
  drags.release(released, page)
  expect(await failureOf(drag(released))).toMatch('DRAG_EXPIRED')
  // Thirteen seconds is one more than a ticket's validity of twelve.
  clock.aheadMs = 13_000
  expect(await failureOf(drag(late))).toMatch('DRAG_EXPIRED')
})

test('a project file that was edited, or whose folder became a link, is not dragged', async () => {
  const { project, prepare, drag, aProjectFile } = await aDragOut()
  const edited = await prepare(await aProjectFile('a'))
  const moved = await prepare(await aProjectFile('data/b'))
  await writeFile(join(project, 'a'), 'changed')
  // The file itself stays the same and can still be reached by its old path, but that path now
  // resolves into `elsewhere`. The comparison of real paths catches it before the stamp is looked
  // at.
  await rename(join(project, 'data'), join(project, 'elsewhere'))
  await symlink(join(project, 'elsewhere'), join(project, 'data'))
  expect(await failureOf(drag(edited))).toBe('FILE_CHANGED 文件已变化，请重新准备后拖出。')
  expect(await failureOf(drag(moved))).toBe('FILE_CHANGED 文件路径已变化，请重新准备文件。')
})

test('only a file that was dragged out of a project is known when it is dropped there, also after an edit', async () => {
  const { drags, project, prepare, drag, aProjectFile } = await aDragOut()
  const source = await aProjectFile('data/a.csv')
  const path = join(project, 'data/a.csv')
  const ticket = await prepare(source)
  // A ticket alone is not enough. The file counts as dragged only once `start` has given the
  // ticket a lease.
  expect(await drags.resolveDrop(path, 'project', page)).toBeNull()
  await drag(ticket)
  expect(await drags.resolveDrop(path, 'other', page)).toBeNull()
  // The edit makes the stamp of the first ticket stale while its lease still runs. The second drag
  // has the new stamp and must be found first, or the recheck of the older one would fail the
  // drop.
  await writeFile(path, 'edited')
  await drag(await prepare(source))
  expect(await drags.resolveDrop(path, 'project', page)).toBe('data/a.csv')
  // The leases outlast the reset, but their fences no longer hold.
  await drags.reset()
  expect(await drags.resolveDrop(path, 'project', page)).toBeNull()
})

test.each(['direct', 'group'] as const)(
  'a %s attachment is downloaded once, and not dragged after its recall',
  async kind => {
    const { services, prepare, drag, anAttachment } = await aDragOut()
    const { source, recall } = anAttachment(kind)
    const path = await drag(await prepare(source, true))
    expect(path.split('/').at(-1)).toBe('序列.fasta')
    expect(await readFile(path, 'utf8')).toBe('acgt')
    const ticket = await prepare(source)
    // The second preparation was served from the copy that the first one made.
    expect(services.requests(download)).toHaveLength(1)
    recall()
    // This must come before the last drag: nothing here calls `invalidateMessage`, so the older
    // ticket ends only because the refused preparation finds the message gone.
    expect(await failureOf(prepare(source))).toMatch('FILE_UNAVAILABLE')
    expect(await failureOf(drag(ticket))).toMatch('DRAG_EXPIRED')
  },
)

// The attachment is `acgt`. Five bytes are too many and fail on size, whereas three bytes, or four
// in another order, fail the integrity check.
test.each([
  ['acgta', 'FILE_CHANGED 附件大小已变化。'],
  ['acg', 'FILE_CHANGED 附件完整性校验失败，请重试。'],
  ['tgca', 'FILE_CHANGED 附件完整性校验失败，请重试。'],
])('a download that brings %s leaves no folder', async (bytes, failure) => {
  const { services, prepare, anAttachment, folders } = await aDragOut()
  services.faults.next(download, faults.answerWith(200, bytes))
  expect(await failureOf(prepare(anAttachment('group').source))).toBe(failure)
  expect(await folders()).toEqual([])
})

test('nothing is downloaded for a large file that is only in view, into a full area or from a foreign path', async () => {
  const { services, prepare, drag, anAttachment } = await aDragOut()
  // Stretching the copy to 2 GiB fills the area to its limit, so that a further download of any
  // size above zero no longer fits.
  await truncate(await drag(await prepare(anAttachment().source)), 2 * GiB)
  const { source } = anAttachment('group', Buffer.alloc(8 * MiB + 1))
  expect(await failureOf(prepare(source, true))).toMatch('DRAG_DEFERRED')
  expect(await failureOf(prepare(source))).toMatch('DRAG_CACHE_FULL')
  // The service names a download path that does not belong to this message. It has to be refused
  // before a request goes to it.
  const actions = [{ ref_index: 0, download_path: '/api/v1/collaboration/direct-file-grants/other/download' }]
  const items = [{ message_id: source.messageId, message_type: 'file', object_ref_actions: actions }]
  services.faults.next(/context$/, faults.answerWith(200, { items }))
  expect(await failureOf(prepare(source))).toBe('FILE_UNAVAILABLE 附件下载引用无效。')
  expect(await failureOf(prepare({ ...source, messageId: '../other' }))).toBe('INVALID_INPUT 无效的协作文件。')
  // The one request is that of the small attachment at the start.
  expect(services.requests(download)).toHaveLength(1)
})

test('two downloads run at a time; a recall ends one and a change of account the other', async () => {
  const { services, drags, prepare, anAttachment, folders } = await aDragOut()
  const recalled = anAttachment().source
  const other = anAttachment().source
  const first = services.hold(download)
  const recalledOutcome = failureOf(prepare(recalled))
  await first.arrived
  const second = services.hold(download)
  const otherOutcome = failureOf(prepare(other))
  // Both downloads have now reached the service and neither is answered, so both places are taken
  // and a third preparation is refused.
  await second.arrived
  expect(await failureOf(prepare(anAttachment().source))).toMatch('DRAG_BUSY')

  // The recall comes while the download is held. Letting the download through afterwards must not
  // lead to a ticket.
  drags.invalidateMessage(recalled.messageId)
  first.release()
  expect(await recalledOutcome).toBe('FILE_UNAVAILABLE 原消息已失效。')
  // The second download is still held, so its preparation ends through the reset and not through
  // an answer.
  await drags.reset()
  expect(await otherOutcome).toBe('SESSION_CHANGED 账户已变更，请重新准备文件。')
  expect(await folders()).toEqual([])
  // Released only now, so that the held answer plays no part in what was checked.
  second.release()
})

test('a copy goes ten minutes after its last use, and a dragged one not before, whatever happens', async () => {
  const { drags, clock, prepare, drag, anAttachment, folders } = await aDragOut()
  await prepare(anAttachment().source)
  clock.aheadMs = 9 * 60_000
  const dragged = await drag(await prepare(anAttachment().source))
  // The first copy has been idle for eleven minutes and goes. The second was used at minute nine,
  // so it has been idle for two and is also leased until minute nineteen.
  clock.aheadMs = 11 * 60_000
  await drags.cleanup()
  expect(await folders()).toHaveLength(1)
  // A reset retires the folder at once, but the lease keeps it.
  await drags.reset()
  expect(existsSync(dragged)).toBe(true)
  // The lease ended at minute nineteen, and nothing else protects the folder.
  clock.aheadMs = 20 * 60_000
  await drags.cleanup()
  expect(await folders()).toEqual([])
})
