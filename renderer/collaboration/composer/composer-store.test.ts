/*
 * Runs a real `ComposerStore` on drafts in memory and a minimal editor, and checks what is stored,
 * sent and reported. Each test starts with `aWindow`, whose drafts, errors and sends are shared by
 * the composers opened in it; opening a second one on the same key plays the return to a
 * conversation. A send stays pending until the test settles it, and `pass` lets waiting work go on
 * in between.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { pass } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { type ComposerHost, ComposerStore } from './composer-store.ts'
import {
  type ComposerNode,
  emptyComposerDocument,
  plainTextOf,
  withTextAppended,
} from './document/composer-document.ts'
import type { SendUnit } from './sending/send-unit.ts'

const key = 'direct-friendship-1'
const table = { name: 'a.csv', type: 'text/csv', bytes: new TextEncoder().encode('gene') }
/**
 * Revision 0 differs from the 1 that a restored unit is expected to carry, so a test can see that
 * it was renewed.
 */
const textUnit = (body: string) => ({ kind: 'text', unitId: body, body, accountRevision: 0 })

/** A record whose document holds one ordinary file. */
function aRecordWith(file: object) {
  // The node and the image share the id `c`. An attachment without a matching node would be left
  // out of the next saved record.
  const node = { type: 'collaborationDraftFile', attrs: { clientId: 'c' } }
  const document = { type: 'doc', content: [{ type: 'paragraph', content: [node] }] }
  return { document, images: [{ clientId: 'c', kind: 'file', file, status: 'ready' }] }
}

async function aWindow() {
  const { fake } = await aMessengerPage()
  const drafts = new MemoryDrafts()
  drafts.serveOn(fake)
  // The name decides whether a picture can be decoded: `broken.jpg` fails, `a.png` passes.
  vi.stubGlobal('createImageBitmap', async (file: File) =>
    file.name.startsWith('broken') ? Promise.reject(new Error()) : { close() {} },
  )
  const errors: string[] = []
  const sends: (Deferred<void> & { unit: SendUnit; save: () => Promise<void>; signal: AbortSignal })[] = []

  function open(more: Partial<ComposerHost> = {}) {
    const store = new ComposerStore(() => ({
      draftKey: key,
      placeholder: '',
      allowOrdinaryFiles: true,
      // Returns the key itself, so the expected messages below are keys such as
      // `composer.textTooLong`.
      translate: (name, ..._) => name,
      onError: message => errors.push(message),
      onSendUnit(unit, _, save, signal) {
        // Keeps the unit, the save function and the signal beside the promise, so that a test can
        // use them after the composer has closed.
        const send = { ...deferred(), unit, save, signal }
        sends.push(send)
        return send.promise
      },
      ...more,
    }))
    let shown = emptyComposerDocument
    // Reports each change, as the real editor must. `show` below only replaces the text, because a
    // new beginning is no edit.
    function edit(document: ComposerNode) {
      shown = document
      store.noteEdit(document)
      return true
    }
    const close = store.start()
    onTestFinished(close)
    // Not awaited here, so that a test can close a composer whose restoration is still waiting;
    // `opened` is for the others.
    const restored = store.attachEditor({
      isComposing: () => false,
      focus() {},
      show(document) {
        shown = document
      },
      replace: edit,
      insert: content => edit({ type: 'doc', content: [...(shown.content ?? []), { type: 'paragraph', content }] }),
    })
    const type = (text: string) => edit(withTextAppended(shown, text))
    async function say(text: string) {
      type(text)
      store.send()
      await pass()
    }
    return { store, close, restored, type, say, text: () => plainTextOf(shown) }
  }

  async function opened(more?: Partial<ComposerHost>) {
    const composer = open(more)
    await composer.restored
    return composer
  }
  return { fake, drafts, errors, sends, open, opened }
}

test('nothing is sent before it is stored', async () => {
  const { fake, drafts, errors, sends, opened } = await aWindow()
  const { store, say } = await opened()
  fake.refuse('vrd:business-draft', 'DISK_FULL', '磁盘已满。')
  await say('你好')
  expect(sends).toEqual([])
  expect(store.state.batch?.error).toBe('草稿尚未安全保存，请重试。')
  expect(errors).toEqual(['草稿保存失败：磁盘已满。'])

  drafts.serveOn(fake)
  // The second retry comes while the first is under way, and must not send the unit twice.
  store.batches.retry()
  store.batches.retry()
  await pass()
  expect(sends).toHaveLength(1)
  expect(drafts.read(key).batch.units).toEqual([sends[0]?.unit])
})

test('a message written after a discard is stored at once, and goes when the old send has ended', async () => {
  const { drafts, sends, opened } = await aWindow()
  const { store, say } = await opened()
  await say('first')
  store.batches.discard()
  await say('second')
  // The discarded send is still pending, so the new message waits for it, but is on the disk
  // already.
  expect(sends.length).toBe(1)
  expect(drafts.read(key).batch.units[0].body).toBe('second')

  // The failure of a discarded send only clears the way: it must not appear as the error of the
  // second batch.
  sends[0]?.reject(new Error('too late to matter'))
  await pass()
  expect([sends[1]?.unit, store.state.batch?.error]).toMatchObject([{ body: 'second' }, ''])
})

test('a discard calls off the send, also one that another composer has begun, and leaving the conversation doesn’t', async () => {
  const { sends, opened } = await aWindow()
  const first = await opened()
  await first.say('first')
  first.close()
  expect(sends[0]?.signal.aborted).toBe(false)
  // The second composer finds the batch under the same draft key, and its discard has to reach the
  // signal given out by the first.
  const { store } = await opened()
  store.batches.discard()
  expect(sends[0]?.signal.aborted).toBe(true)
})

test('a message written while the host still refreshes after the last one goes, too', async () => {
  const { sends, opened } = await aWindow()
  const refresh = deferred()
  const { say } = await opened({ onBatchComplete: () => refresh.promise })
  await say('first')
  sends[0]?.resolve()
  await pass()
  // `send` does nothing while a batch is held, so the first batch must have left the state before
  // the refresh ends.
  await say('second')
  refresh.resolve()
  await pass()

  expect(sends[1]?.unit).toMatchObject({ body: 'second' })
})

test('a restored batch goes on where it was, and a pause leaves the rest to be retried', async () => {
  const { drafts, sends, opened } = await aWindow()
  // `nextIndex` 1 means that `a` is done. The retry sends `b`, the pause lets it finish, and the
  // record then stands at 2 with `c` unsent.
  drafts.write(key, { batch: { batchId: 'b', units: ['a', 'b', 'c'].map(textUnit), nextIndex: 1, error: '' } })
  const { store } = await opened()
  store.batches.retry()
  await pass()
  // Awaited only after the send is resolved, because the pause itself waits for the current unit.
  const paused = store.pauseAndSave()
  sends[0]?.resolve()
  await paused

  expect(sends.map(({ unit }) => unit)).toMatchObject([{ unitId: 'b', accountRevision: 1 }])
  expect(drafts.read(key).batch).toMatchObject({ nextIndex: 2, error: '上次发送未完成，请确认后重试。' })
})

test('a send that outlasts its composer writes nothing over the next one', async () => {
  const { drafts, errors, sends, opened } = await aWindow()
  const first = await opened()
  await first.say('first')
  first.close()
  const second = await opened()
  second.type('newer')
  await second.store.saveDraft()

  // Both the late save and the late failure belong to the closed composer. Neither may replace
  // `newer` or show a message.
  await sends[0]?.save()
  sends[0]?.reject(new Error('lost'))
  await pass(3000)
  expect(plainTextOf(drafts.read(key).document)).toBe('newer')
  expect(errors).toEqual([])
})

test('a send that outlasts its composer is seen to its end by the next one, and nothing goes out twice', async () => {
  const { drafts, sends, opened } = await aWindow()
  const first = await opened()
  await first.say('first')
  first.close()
  const { store } = await opened()
  expect(store.state.batch).toMatchObject({ error: '' })

  sends[0]?.resolve()
  await pass()
  expect(sends.length).toBe(1)
  expect(store.state.batch).toBeNull()
  expect(drafts.read(key).batch).toBeNull()
})

test('coming back waits for the last write, however often the conversation is passed meanwhile', async () => {
  const { fake, drafts, open, opened } = await aWindow()
  const first = await opened()
  const disk = deferred()
  // Holds back each write until `disk` is resolved, so the text typed last isn't stored when the
  // conversation is opened again.
  fake.answerKinds('vrd:business-draft', { write: ({ value }) => disk.promise.then(() => drafts.write(key, value)) })
  first.type('typed last')
  first.close()
  // `opened` would wait here for a restoration that can't end before the write does.
  const passed = open()
  await pass()
  passed.close()
  const last = open()
  await pass()
  disk.resolve()
  await last.restored

  expect(last.text()).toBe('typed last')
})

test.for<[string, (drafts: MemoryDrafts) => object]>([
  ['staged under the older key', drafts => drafts.stage('direct-thread', table)],
  ['written inline', () => ({ __vrdFile: true, name: 'a.csv', type: 'text/csv', data: btoa('gene') })],
])('a file %s is staged once under the new key', async ([, storedFile]) => {
  const { fake, drafts, opened } = await aWindow()
  const older = aRecordWith(storedFile(drafts))
  drafts.write('direct-thread', older)
  const { store, close } = await opened({ legacyDraftKey: 'direct-thread' })
  await store.saveDraft()
  await store.saveDraft()
  close()

  // Opened without the older key, so the file can only come from the new one.
  const next = await opened()
  await next.store.saveDraft()
  expect(await next.store.attachment('c')?.file.text()).toBe('gene')
  // Three saves by two composers, but one request: a file that is staged already is not staged
  // again.
  expect(fake.askedKind('vrd:business-draft', 'stage-file').length).toBe(1)
  expect(drafts.read('direct-thread')).toEqual(older)
})

test('a draft that cannot be restored stays untouched until the user gives it up', async () => {
  const { drafts, errors, opened } = await aWindow()
  // The reference leads to no staged file, which makes the restoration fail after the storage was
  // opened.
  const damaged = aRecordWith({ __vrdFileRef: 'gone' })
  drafts.write(key, damaged)
  const { store } = await opened()
  await store.saveDraft()
  await store.restore()
  // One message from the opening and one from the second try. This must be checked before
  // `restoreText`, which reports its own refusal.
  expect(errors).toEqual(Array(2).fill('无法恢复草稿：草稿附件已不可用，请重新添加。'))
  expect(store.restoreText('x')).toBe(false)
  expect(drafts.read(key)).toEqual(damaged)

  await store.discardDraft()
  expect(store.restoreText('x')).toBe(true)
  expect(drafts.read(key).images).toEqual([])
})

test('whatever could be sent can be written again after its recall', async () => {
  const { errors, opened } = await aWindow()
  const { store } = await opened()
  // One such character is two UTF-16 units, so this text has a `length` of 8000 and still fits.
  expect(store.restoreText('🧬'.repeat(4000))).toBe(true)
  expect(errors).toEqual([])
  expect(store.restoreText('🧬')).toBe(false)
  expect(errors).toEqual(['composer.textTooLong'])
})

function aFile(name: string, type: string, size?: number): File {
  const file = new File(['x'], name, { type })
  // The own property hides the real size, so limits of many megabytes can be tested with one byte
  // of content.
  return size === undefined ? file : Object.defineProperty(file, 'size', { value: size })
}

test('a file is sent as it was when it was attached, also once it is gone from the disk', async () => {
  const { sends, opened } = await aWindow()
  const { store } = await opened()
  const file = aFile('a.csv', 'text/csv')
  await store.addFiles([file])
  // From here on the original can't be read, as if it had been deleted. Only the copy made by
  // `addFiles` can supply the `x`.
  file.arrayBuffer = () => Promise.reject(new DOMException('', 'NotReadableError'))
  store.send()
  await pass()
  const unit = sends[0]?.unit
  expect(unit && 'file' in unit && new TextDecoder().decode(await unit.file.arrayBuffer())).toBe('x')
})

test('each file that is refused says why, and the others of the same choice are added', async () => {
  const { drafts, errors, opened } = await aWindow()
  const { store } = await opened()
  // Without a picture's type it is taken for an ordinary file, and fails only when its content is
  // copied.
  const unreadable = Object.assign(aFile('locked.csv', ''), { arrayBuffer: () => Promise.reject(new Error('EACCES')) })
  // In the order of the choice, which is also the order of the messages. The sizes lie one byte
  // above their limits.
  const refused: [File, string][] = [
    [unreadable, '附件“locked.csv”读取失败，请重新添加。'],
    [aFile('a.png', 'image/jpeg'), 'composer.imageType'],
    [aFile('a.svg', 'image/svg+xml'), 'composer.imageType'],
    [aFile('a.PNG', 'image/png', 0), 'composer.imageEmpty'],
    [aFile('a.gif', 'image/gif', 20 * MiB + 1), 'composer.imageTooLarge'],
    [aFile('broken.jpg', 'image/jpeg'), 'composer.imageInvalid'],
    [aFile('a.bam', '', 128 * MiB + 1), '请选择不超过 128 MB 的附件。'],
  ]
  const pictures = Array.from({ length: 31 }, () => aFile('a.png', 'image/png'))

  await store.addFiles([...refused.map(([file]) => file), ...pictures, aFile('a.bam', '', 128 * MiB)])
  await store.saveDraft()

  expect(errors).toEqual([...refused.map(([, text]) => text), 'composer.imageCount'])
  // Of 31 pictures 30 are taken, and the last file makes 31, as ordinary files don't count towards
  // the limit for pictures.
  expect(drafts.read(key).images.length).toBe(31)
  expect(drafts.files.size).toBe(31)
  store.send()
  expect(errors.at(-1)).toBe('每条消息最多 6 个 VL 表情，附件合计最多 30 个。')
  // A refused send leaves the draft in place, so the user can remove an attachment and try again.
  expect(store.state.hasContent).toBe(true)
})
