/*
 * Checks how edits survive saving, and how files and history pictures are put together from
 * slices. The save tests share a fake computer that holds one file and refuses a save made from an
 * old version; they drive the store through open, change, save and close and look at the document
 * that remains. The slice tests feed two answers to a reader and vary only the second one.
 */
import { expect, test, vi } from 'vitest'
import type { RemoteQuery } from '../../../common/remote/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { refusal, started } from '../../account/scripted-service.fixture.ts'
import { aCloudPage } from '../cloud.fixture.ts'
import { readHistoryImage } from '../conversation/history-image.ts'
import { aRead, target } from '../session/session.fixture.ts'
import { CloudFilesStore, selectActiveDocument } from './cloud-files-store.ts'
import { type AskComputer, downloadFile } from './download-file.ts'

/**
 * Leaves `a.md` open and dirty: read as '一' at v1, edited to '一二'. `file` is the computer's copy,
 * changed in place by a successful save, so later reads see the new text. Each save waits for
 * `saving`, which a test must settle before it awaits one.
 */
async function anOpenFile() {
  const file = { name: 'a.md', kind: 'text', text: '一', version: 'v1', editable: true }
  const { answers } = aCloudPage({ 'POST /query': () => aRead(file) })
  const saving = deferred()
  const save = vi.fn(async ({ buffer, version }: { buffer: string; version: string }) => {
    await saving.promise
    // The version follows the text's length, so saving '一二' gives v2 and '一二三' gives v3. A save
    // still carrying v1 after that is refused.
    if (version !== file.version) throw new Error('文件已变化')
    Object.assign(file, { text: buffer, version: `v${buffer.length}` })
  })
  const confirm = vi.fn(() => false)
  const files = started(
    new CloudFilesStore({ revision: 1, target: () => target, save, onActivePath: () => {}, confirm }),
  )
  await files.open('a.md')
  files.change('a.md', { editing: true, buffer: '一二' })
  return { file, files, save, saving, confirm, answers, shown: () => selectActiveDocument(files.state) }
}

test('what is typed while a file is being saved stays in the editor, on top of the new version', async () => {
  const { files, saving, shown } = await anOpenFile()
  const saved = files.save('a.md')
  // `save` has already taken '一二' by now, as it runs without a pause up to the held promise.
  // Afterwards `text` is '一二' and the buffer '一二三', so the document is still dirty when v2 is read
  // and keeps its buffer.
  files.change('a.md', { buffer: '一二三' })
  saving.resolve()
  await saved
  expect(shown()).toMatchObject({ text: '一二', buffer: '一二三', version: 'v2', editing: true })
})

test('a file whose new version could not be read after a save counts as saved, and can be saved again', async () => {
  const { files, saving, answers, shown } = await anOpenFile()
  const answer = answers['POST /query']
  // Only the read after the save is refused. The document stays at v1 with '一二' in `sentTexts`,
  // which makes the next save read the version first.
  answers['POST /query'] = refusal(403)
  saving.resolve()
  await files.save('a.md')
  expect(shown()?.text).toBe('一二')
  expect(files.state.error).toBe('')

  answers['POST /query'] = answer
  files.change('a.md', { buffer: '一二三' })
  await files.save('a.md')
  expect(shown()?.text).toBe('一二三')
  expect(files.state.error).toBe('')
})

test('a save that arrives after it seemed to fail doesn’t bar the next one', async () => {
  const { file, files, save, saving, shown } = await anOpenFile()
  saving.resolve()
  // The first round sends '一二', the second '一二三'. Both stay in `sentTexts`, since either may still
  // arrive.
  for (const failure of ['连接暂时不可用', '请先处理当前操作。']) {
    save.mockRejectedValueOnce(new Error(failure))
    await files.save('a.md')
    expect(files.state.error).toBe(failure)
    files.change('a.md', { buffer: '一二三' })
  }
  // The first attempt arrives late. The next save reads '一二' at v2, finds it among the sent texts,
  // adopts v2 and so isn't refused.
  Object.assign(file, { text: '一二', version: 'v2' })
  await files.save('a.md')
  expect(shown()?.text).toBe('一二三')
  expect(files.state.error).toBe('')
})

test('an edit keeps its tab open, and after a refused save can be given up', async () => {
  const { files, saving, confirm, shown } = await anOpenFile()
  files.close('a.md')
  expect(files.state.error).toBe('请先保存文件编辑，再关闭此标签。')
  saving.reject(new Error('保存被拒绝'))
  await files.save('a.md')
  expect(files.state.error).toBe('保存被拒绝')
  expect(files.state.busyPath).toBe('')
  // After the failed save, closing asks instead of refusing outright. `confirm` answers false at
  // first, so the edit is still there.
  files.close('a.md')
  expect(shown()?.buffer).toBe('一二')
  confirm.mockReturnValue(true)
  files.close('a.md')
  expect(shown()).toBeUndefined()
})

const firstSlice = { name: 'a.png', mime: 'image/png', bytes: 'AP8A', size: 6, version: 'v1', next_offset: 4 }
/**
 * The first slice answers offset 0, and any later offset gets the last one. `last` is spread at
 * the end, so `{ next_offset: 4 }` replaces the null that would end the reading.
 */
const sliceFor = (last: object) => (query: RemoteQuery) =>
  query.offset ? { ...firstSlice, next_offset: null, ...last } : firstSlice

// The limit itself passes and one byte more fails. It is the reported `size` that counts, not the
// few bytes sent.
test.each([
  [{ size: 40 * MiB }, '0,255,0,0,255,0'],
  [{ size: 40 * MiB + 1 }, '单次下载最多 40 MiB，请拆分文件后下载。'],
  [{ version: 'v2' }, '文件已变化，请重新下载。'],
  [{ next_offset: 4 }, '下载分页异常'],
])('a download whose second chunk has %j', async (last, outcome) => {
  const ask = (async query => sliceFor(last)(query)) as AskComputer
  const bytes = downloadFile(ask, 'a.png').then(async file => new Uint8Array(await file.arrayBuffer()).join())
  expect(await bytes.catch(failure => failure.message)).toBe(outcome)
})

test.each([
  [{}, 'data:image/png;base64,AP8AAP8A'],
  [{ version: 'v2' }, '历史图像不可用。'],
  [{ mime: 'text/html' }, '历史图像不可用。'],
  [{ next_offset: 4 }, '图像分页异常。'],
])('a picture of the history whose second slice has %j', async (last, outcome) => {
  aCloudPage({ 'POST /query': (query: RemoteQuery) => aRead(sliceFor(last)(query)) })
  const image = readHistoryImage({ revision: 1, target, itemId: 't:1' }, new AbortController().signal)
  expect(await image.then(({ dataURL }) => dataURL).catch(failure => failure.message)).toBe(outcome)
})
