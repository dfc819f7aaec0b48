/*
 * Tests the drafts store, its saved form and the uploads together, against a fake drafts bridge
 * and a fake cloud page. A test imitates a restart of the window by calling open again: the new
 * store shares nothing with the former one but the disk object. Turning off isReadable, or taking
 * a file out of the disk, brings about the failures.
 */
import { expect, test } from 'vitest'
import type { DraftFile } from '../../../common/drafts/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { pass } from '../../base/page.fixture.ts'
import { cloudTargetKey } from '../client/index.ts'
import { aCloudPage } from '../cloud.fixture.ts'
import { target } from '../session/session.fixture.ts'
import { AttachmentUploads } from './attachment-uploads.ts'
import { CloudDraftsStore } from './cloud-drafts-store.ts'
import { fitsIntoMessage } from './draft-rules.ts'

const key = cloudTargetKey(target)
const settings = { effort: 'low', permission: 'workspace' } as const

/**
 * The bridge's answers read `disk` at the time of each call, so a test can change it between two
 * steps. A staged file's reference is its index in `disk.files`, as text.
 */
function aDisk(answers: Record<string, unknown> = {}) {
  const page = aCloudPage(answers)
  const disk = { value: null as unknown, files: [] as DraftFile[], isReadable: true }
  // Stands for both an unreadable store and a file that is gone.
  const refuse = (): never => {
    throw new DesktopError('DRAFT_UNREADABLE', '草稿无法读取。')
  }
  page.fake.answerKinds('vrd:business-draft', {
    read: () => (disk.isReadable ? disk.value : refuse()),
    write: ({ value }) => {
      disk.value = value
      return null
    },
    'stage-file': ({ value }) => ({ __vrdFileRef: String(disk.files.push(value) - 1) }),
    'read-file': ({ value }) => disk.files[Number(value.__vrdFileRef)] ?? refuse(),
  })
  async function open() {
    const drafts = new CloudDraftsStore(1)
    await drafts.restore()
    return { drafts, uploads: new AttachmentUploads(1, drafts) }
  }
  return { ...page, disk, open }
}

// The limits themselves still fit: 20 MiB for a file, 40 MiB and 8 files for a message. In the
// third row the one byte that is already present takes two full files past 40 MiB.
test.each([
  [[], [20 * MiB, 20 * MiB], true],
  [[], [20 * MiB + 1], false],
  [[1], [20 * MiB, 20 * MiB], false],
  [[], [0], false],
  [Array(7).fill(1), [1], true],
  [Array(8).fill(1), [1], false],
])('files of %j and of %j bytes fit into one message: %s', (present, added, fits) => {
  const sized = (sizes: number[]) => sizes.map(size => ({ size }))
  expect(fitsIntoMessage(sized(present), sized(added))).toBe(fits)
})

test('uploads that the window’s end cut short are there again, and are repeated under their ids', async () => {
  const { open, answers, sent, disk } = aDisk({ 'POST /task-inputs': () => new Promise(() => {}) })
  const before = await open()
  before.uploads.add(target, [new File(['1,2'], 'a.csv'), new File(['3,4'], 'b.csv')], 'task')
  await before.drafts.flush()
  // Two files were added, but the first upload never ends, so the second never starts. It still
  // waits in the uploads map, which is why pauseAll marks both.
  await expect.poll(() => sent('POST /task-inputs')).toHaveLength(1)
  before.uploads.pauseAll()
  await before.drafts.flush()
  // Saved twice, yet staged once each: a changed entry keeps its File object, by which the
  // reference is found again.
  expect(disk.files).toHaveLength(2)
  // Takes away the content of b.csv, whose reference remains in the saved draft.
  disk.files.pop()

  const { drafts, uploads } = await open()
  const [paused, lost] = drafts.of(key).files
  expect(paused?.error).toBe('上传已暂停，点击重试')
  expect(lost?.error).toBe('草稿附件不可用，请移除后重新添加')
  answers['POST /task-inputs'] = { id: 'f1', name: 'a.csv', size: 3 }
  if (paused) uploads.retry(target, paused)
  await expect.poll(() => drafts.of(key).files[0]).toMatchObject({ value: { id: 'f1' }, error: undefined })
  const [first, second] = sent('POST /task-inputs')
  // The entry's key survives the restart and goes out as the upload's id again.
  expect(second).toEqual(first)
})

test('a file that can’t be read says so, and keeps no draft from being saved', async () => {
  const { open } = aDisk()
  const { drafts, uploads } = await open()
  const unreadable = new File(['x'], 'locked.csv')
  // Fails for the save and for the upload alike, since both need the content.
  unreadable.arrayBuffer = () => Promise.reject(new DOMException('', 'NotReadableError'))
  uploads.add(target, [unreadable], 'session')
  drafts.change(key, draft => ({ ...draft, text: '图' }))
  await drafts.flush()
  await expect.poll(() => drafts.of(key).files[0]?.error).toBe('附件读取失败，请重新添加。')
  const restored = (await open()).drafts.of(key)
  expect(restored.text).toBe('图')
  // The flush stored this entry with neither a reference nor an error, so restoring it gives the
  // text for a lost file, not that of the failed read.
  expect(restored.files[0]?.error).toBe('草稿附件不可用，请移除后重新添加')
})

test('drafts that couldn’t be read aren’t written over, and are joined with the new ones once they can', async () => {
  const { open, disk } = aDisk()
  const stored = { version: 1, entries: [{ key: 'other', text: '旧的', files: [] }] }
  Object.assign(disk, { value: stored, isReadable: false })
  const { drafts } = await open()
  drafts.change(key, draft => ({ ...draft, text: '新的' }))
  // A flush first tries to restore again, and rejects before it writes anything.
  await expect(drafts.flush()).rejects.toThrow('草稿尚未恢复，请稍后重试。')
  expect(disk.value).toEqual(stored)
  expect(drafts.state.ready).toBe(true)
  expect(drafts.state.error).toBe('草稿无法读取。')

  disk.isReadable = true
  // The change still counts as unsaved after the rejected flush, so this one restores, joins and
  // writes.
  await drafts.flush()
  expect(disk.value).toMatchObject({ entries: [{ text: '旧的' }, { text: '新的' }] })
})

test('sessions that were only looked at never fill the store; too many texts do, until one is cleared', async () => {
  const { open, disk } = aDisk()
  const { drafts } = await open()
  for (let session = 0; session < 300; session++) drafts.change(`s${session}`, draft => ({ ...draft, settings }))
  await pass(350)
  // Each change restarts the save timer, so the loop ends in one save. Of 300 drafts with only
  // settings the last 256 stay, and 300 - 256 = 44 is the first of them.
  expect(disk.value).toHaveProperty('entries.0.key', 's44')

  // One text more than the 256 entries allowed. Clearing s0 brings them back to 256, which leaves
  // no room for drafts that have only settings.
  for (let session = 0; session < 257; session++) drafts.change(`s${session}`, draft => ({ ...draft, text: '图' }))
  await pass(350)
  expect(drafts.state.error).toBe('云端草稿数量超过本机保存限制，请清理不再使用的草稿。')
  drafts.change('s0', draft => ({ ...draft, text: '' }))
  await pass(350)
  expect(drafts.state.error).toBe('')
})
