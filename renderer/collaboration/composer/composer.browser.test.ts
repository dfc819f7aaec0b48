/*
 * Drives the composer's page of the gallery in a headless window and checks what it stores as a
 * draft and what it posts. `aComposer` joins a fake desktop, in-memory drafts and a small fake
 * service, opens the page and returns the handles that the tests work with. Input goes in as keys,
 * DevTools events or synthetic pastes. It comes out as a sketch of the stored draft, as page
 * content or as the list of POST requests. Drafts and requests lag behind the input, so the tests
 * mostly poll for them instead of reading once.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { BusinessRequest } from '../../../common/account/index.ts'
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { aReply } from '../../base/page.fixture.ts'
import { type ComposerNode, textFormOf } from './document/composer-document.ts'

const openWindow = headlessWindows()

const picturePath = 'renderer/collaboration/stickers/pictures/yes.webp'
/**
 * A file given by content instead of by path. `attach` takes both forms, and this one shows up as
 * "▤" in a sketch.
 */
const table = { name: 'deseq2.csv', mimeType: 'text/csv', buffer: Buffer.from('gene,log2FC\nCidec,3.96') }
/**
 * The ids come out as `principal_` and 32 zeros or 32 ones. The draft validator wants exactly 32
 * hex digits there, so a shorter id would make a message with a mention unsendable.
 */
const members = ['陈默', '周晴'].map((display_name, n) => ({
  principal_id: `principal_${`${n}`.repeat(32)}`,
  display_name,
}))
const bootstrap = {
  friends: [],
  principal: { id: 'me', display_name: '我' },
  official_stickers: true,
  composed_messages: true,
}

async function aComposer() {
  const drafts = new MemoryDrafts()
  const service = { isDown: false }
  // Whatever isn't one of the three named paths is taken for the sending of a message. `isDown`
  // therefore fails the sending alone, while uploads still succeed, which the retry test relies
  // on.
  function serve({ path }: BusinessRequest) {
    const { pathname, searchParams } = new URL(path, 'https://service.test')
    const last = pathname.split('/').at(-1)
    if (last === 'bootstrap') return aReply(bootstrap)
    if (last === 'members')
      return aReply({ items: members.filter(it => it.display_name.includes(searchParams.get('q') ?? '')) })
    if (last === 'composition-files') return aReply({ binding_id: `collab_file_${'a'.repeat(32)}` })
    return service.isDown ? aReply({ detail: '服务正在重启' }, { status: 503 }) : aReply(aMessage(1))
  }
  const fake = drafts
    .serveOn(new FakeDesktop())
    .answer('vrd:snapshot', () => ({ account: { status: 'signed-in', revision: 1 } }) as AppSnapshot)
    .answer('vrd:business-request', serve)
  const page = await openWindow(fake, { folder: 'out/gallery' })
  await page.getByRole('link', { name: '消息输入框' }).click()
  const input = page.getByRole('textbox', { name: '发送群消息' })
  // Puts the focus in the editor, since `page.keyboard` and the DevTools input events go to
  // whatever is focused.
  await page.locator('[contenteditable=true]').click()
  const devTools = await page.context().newCDPSession(page)

  return {
    page,
    input,
    drafts,
    service,
    devTools,
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    // An upload is a POST too, so a message with attachments adds several entries, with the
    // message after its uploads.
    posted: () => fake.asked('vrd:business-request').filter(({ method }) => method === 'POST'),
    /** The stored document, with "▣" for a picture and "▤" for a file. */
    storedDraft: () => expect.poll(() => sketch(drafts.read('group-group_liver')?.document), { timeout: 5000 }),
    async attach(file: string | typeof table) {
      // Counted before the file goes in, because `nth` starts at zero: with one attachment
      // present, `nth(1)` waits for the second and can't be satisfied by the first.
      const count = await input.locator('[data-client-id]').count()
      await page.locator('input[type=file]').setInputFiles(file)
      await input.locator('[data-client-id]').nth(count).waitFor()
    },
    /** As an input method does it: letter by letter, then the chosen characters in their place. */
    async compose(letters: string, text: string) {
      // For "zhou" the composition grows as z, zh, zho, zhou, with the caret at its end each time.
      // The later `insertText` replaces all of it with the chosen characters.
      for (let end = 1; end <= letters.length; end++) {
        await devTools.send('Input.imeSetComposition', {
          text: letters.slice(0, end),
          selectionStart: end,
          selectionEnd: end,
        })
      }
      await devTools.send('Input.insertText', { text })
    },
  }
}

/**
 * Paragraphs are joined by line breaks. Without a stored draft the result is undefined, which lets
 * a poll go on until the first write.
 */
function sketch(document: ComposerNode | undefined): string | undefined {
  const marks: Record<string, string> = { collaborationDraftImage: '▣', collaborationDraftFile: '▤' }
  const line = ({ content = [] }: ComposerNode) =>
    content.map(node => marks[node.type ?? ''] ?? textFormOf(node)).join('')
  return document?.content?.map(line).join('\n')
}

/**
 * The event is built inside the page, and arguments must be serialisable to get there, hence a
 * picture as an array of byte values. It is dispatched on the focused element, so the editor needs
 * the focus first.
 */
function paste(page: Page, texts: Record<string, string>, picture?: number[]) {
  return page.evaluate(
    ({ texts, picture }) => {
      const clipboardData = new DataTransfer()
      for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
      if (picture) clipboardData.items.add(new File([new Uint8Array(picture)], 'a.webp', { type: 'image/webp' }))
      document.activeElement?.dispatchEvent(
        new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
      )
    },
    { texts, picture },
  )
}

test('Chinese is composed beside a mention and on both sides of a picture, and goes out as one message', async () => {
  const { page, compose, attach, storedDraft, posted } = await aComposer()
  await page.keyboard.type('@')
  await page.getByRole('option', { name: '陈默' }).waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  // The search for a member is itself composed: the list is open from "@", and only 周晴 contains 周.
  await compose('zhou', '周')
  await page.getByRole('option', { name: '周晴', selected: true }).waitFor()
  await page.keyboard.press('Enter')
  // The mention must outlive this key, and 看 must then follow it directly: the draft below has no
  // space between them.
  await page.keyboard.press('Backspace')
  await compose('kan', '看')
  await attach(picturePath)
  await compose('zhezhang', '这张')
  await storedDraft().toBe('@周晴看▣这张')

  // Breaks the line instead of sending; the sketch below shows the file on a second line.
  await page.keyboard.press('Control+Enter')
  await attach(table)
  // Takes the caret back in front of the file, so that 表 is composed before an attachment as well
  // as after one.
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('ArrowLeft')
  await compose('biao', '表')
  await storedDraft().toBe('@周晴看▣这张\n表▤')

  // The line break doesn't split the text: 这张 and 表 stay one part, and only attachments divide it.
  // The message is the last POST, as its uploads come first.
  await page.keyboard.press('Enter')
  await expect
    .poll(() => posted().at(-1)?.body)
    .toMatchObject({
      parts: [{ text: '@周晴看' }, { kind: 'image' }, { text: '这张\n表' }, { kind: 'file' }],
      mentioned_principal_ids: [members[1]?.principal_id],
    })
})

test('Enter sends neither in a composition, nor in a search for a member, nor a blank', async () => {
  const { page, input, devTools, storedDraft, posted } = await aComposer()
  // A lone space is a blank message. It stays in the draft, which is why the later expectations
  // begin with a space.
  await page.keyboard.type(' ')
  await page.keyboard.press('Enter')
  await page.keyboard.type('@nobody')
  await page.getByText('没有匹配的成员').waitFor()
  // The search is still open here, without a match to choose, and Enter must not fall through to
  // sending.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  // Browsers report key code 229 for a key that an input method is handling, so this Enter belongs
  // to the composition.
  await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  // Waiting for the draft first gives an unwanted request time to show up before the list is
  // checked.
  await storedDraft().toBe(' @nobody')
  expect(posted()).toEqual([])

  // The same key sends once nothing stands in its way, so the silence above wasn't that of a dead
  // key.
  await input.press('Enter')
  await expect.poll(() => posted().map(({ body }) => body)).toMatchObject([{ body: ' @nobody' }])
})

test('a paste brings plain text and files, and is refused whole beyond the limit', async () => {
  const { page, input, storedDraft } = await aComposer()
  // The plain form wins over the HTML one, and its own tags stay literal characters. The "@" at
  // the end must not open the list of members, as a typed one does.
  const texts = { 'text/html': '<h1>bold</h1>', 'text/plain': '<b>一</b>\n\n二 @' }
  await paste(page, texts, [...readFileSync(picturePath)])
  await storedDraft().toBe('<b>一</b>\n\n二 @▣')
  expect(await page.getByRole('listbox').count()).toBe(0)

  // With everything selected, an accepted paste would replace the picture too. That it is still
  // there after the refusal shows that nothing was deleted first.
  await page.keyboard.press('Control+a')
  // The limit counts code points. An emoji is one of them but two UTF-16 units, so 4000 fit, with
  // a string length of 8000, and 4001 don't.
  await paste(page, { 'text/plain': '😀'.repeat(4001) })
  await page.getByText('文字总长度不能超过 4000 字').waitFor()
  expect(await input.getByRole('img', { name: 'a.webp' }).count()).toBe(1)
  await paste(page, { 'text/plain': '😀'.repeat(4000) })
  // One more character at the limit is refused, so the draft stays at 4000.
  await page.keyboard.type('x')
  await storedDraft().toBe('😀'.repeat(4000))
})

test('a file is dropped where the pointer is, and none when a folder comes with it', async () => {
  const { page, input, devTools, storedDraft } = await aComposer()
  await page.keyboard.type('gel')
  const { x = 0, y = 0 } = (await input.locator('p').boundingBox()) ?? {}
  async function drop(files: string[]) {
    // One pixel inside the left edge of the paragraph, thus before the "g". The picture must land
    // there and not at the caret, which is after "gel".
    const drag = { x: x + 1, y: y + 8, data: { items: [], files, dragOperationsMask: 1 } }
    for (const type of ['dragEnter', 'dragOver'] as const)
      await devTools.send('Input.dispatchDragEvent', { type, ...drag })
    // Waiting for the mark to appear and to go again keeps the drop from overtaking the drag, and
    // the second drag from starting within the first.
    await page.locator('[data-drag-over]').waitFor()
    await devTools.send('Input.dispatchDragEvent', { type: 'drop', ...drag })
    await page.locator('[data-drag-over]').waitFor({ state: 'detached' })
  }

  // The picture comes with a folder, so neither is taken. The single "▣" at the end comes from the
  // second drop.
  await drop([`${process.cwd()}/${picturePath}`, await temporaryFolder()])
  await page.getByText('暂不支持拖入文件夹，请选择文件。').waitFor()
  await drop([`${process.cwd()}/${picturePath}`])
  await storedDraft().toBe('▣gel')
})

test('an attachment moves by keys and by its grip, and one that returns by undo is staged again', async () => {
  const { page, input, attach, drafts, storedDraft } = await aComposer()
  await page.keyboard.type('gel')
  await attach(picturePath)
  await input.getByRole('img', { name: 'yes.webp' }).click()
  // One press carries the selected picture over the whole word, not over a single letter.
  await page.keyboard.press('Alt+ArrowLeft')
  await storedDraft().toBe('▣gel')
  await input.locator('[data-drag-handle]').dragTo(input, { targetPosition: { x: 400, y: 40 } })
  await storedDraft().toBe('gel▣')

  // After this the picture comes from the store, so the undo below brings back a file that was
  // read and not one that was picked.
  await page.reload()
  await input.getByRole('img', { name: 'yes.webp' }).click()
  await page.keyboard.press('Delete')
  await storedDraft().toBe('gel')
  // Stands for the store's deletion of files that no draft refers to. The undo has to stage the
  // picture again, or the last reload would have nothing to show.
  drafts.files.clear()
  await page.keyboard.press('Control+z')
  await storedDraft().toBe('gel▣')

  await page.reload()
  await input.getByRole('img', { name: 'yes.webp' }).waitFor()
})

test('a draft with its quote survives a switch and a reload, and no undo takes it away', async () => {
  const { page, input, button, attach } = await aComposer()
  await button('引用一条消息').click()
  await attach(picturePath)
  await button('重新编辑').click()
  // Editing the recalled text moves the focus to the input. Typing before that would send the "!"
  // elsewhere.
  await expect.poll(() => input.evaluate(element => element === document.activeElement)).toBe(true)
  await page.keyboard.type('!')
  await button('斑马鱼成像群').click()
  // The other group has a draft of its own, which is empty. Seeing that first proves that the
  // switch took place.
  await expect.poll(() => input.textContent()).toBe('')
  await button('肝脏代谢组').click()
  await input.getByText('第二行!').waitFor()

  await page.reload()
  await page.getByRole('group', { name: '正在回复' }).getByText('回复 周晴').waitFor()
  // Restoring a draft must not count as an edit, or this undo would empty the input.
  await input.press('Control+z')
  expect(await input.textContent()).toBe('撤回的话第二行!')
  // The width is that of the decoded picture, so it proves that the bytes came back and not just
  // the element. Decoding takes time, hence the poll.
  await expect.poll(() => input.getByAltText('yes.webp').evaluate((it: HTMLImageElement) => it.naturalWidth)).toBe(512)
})

test('a failed message outlasts a reload, and its retry has the same key and uploads nothing again', async () => {
  const { page, input, button, attach, service, posted, drafts } = await aComposer()
  service.isDown = true
  await button('引用一条消息').click()
  await attach(picturePath)
  await button('发送消息').click()
  await page.getByRole('alert').getByText('第 1/1 项发送失败服务正在重启').waitFor()
  // What was sent has left the input for good: undo must not bring the attachment back while the
  // failed batch still holds it.
  await input.press('Control+z')
  expect(await input.locator('[data-client-id]').count()).toBe(0)

  await page.reload()
  await page.getByText('上次发送未完成，请确认后重试。').waitFor()
  service.isDown = false
  await button('继续重试').click()
  // The batch is cleared in the stored draft once the retry is through, so the requests can be
  // counted after this.
  await expect.poll(() => drafts.read('group-group_liver').batch).toBeNull()

  // One upload, the failed message and its retry. An empty `more` shows that the retry didn't
  // upload the picture again.
  const [upload, first, second, ...more] = posted()
  expect(upload?.key).toBe(`${first?.key}:upload:0`)
  expect(more).toEqual([])
  expect(second?.key).toEqual(first?.key)
  expect(second?.body).toEqual(first?.body)
  expect(second?.body).toMatchObject({ reply_to_message_id: 'message_1' })
})

test('a search leaves its list alone while a Chinese word is being composed', async () => {
  const { page, button, devTools } = await aComposer()
  await button('表情').press('Enter')
  await page.getByRole('searchbox', { name: '搜索表情' }).and(page.locator(':focus')).waitFor()
  // The letters are in the field already, but 赞 must stay listed although it doesn't match them.
  // Only the committed 开心 filters the list.
  await devTools.send('Input.imeSetComposition', { text: 'kai', selectionStart: 3, selectionEnd: 3 })
  expect(await page.getByRole('searchbox').inputValue()).toBe('kai')
  expect(await button('赞 👍').count()).toBe(1)
  await devTools.send('Input.insertText', { text: '开心' })
  await button('开心 🥰').waitFor()
})

test('an open picker leaves Escape to a dialog before it, and to the page that is shown in place of its own', async () => {
  const { page, button } = await aComposer()
  await button('表情').click()
  // A modal dialog closes on Escape by itself. The picker must let that key pass and stay open.
  await page.evaluate(() => document.body.appendChild(document.createElement('dialog')).showModal())
  await page.keyboard.press('Escape')
  await expect.poll(() => page.locator('dialog:modal').count()).toBe(0)

  const display = (value: string) => page.evaluate(it => document.body.style.setProperty('display', it), value)
  // Hides the page while the picker is open, as when another one takes its place. Escape must then
  // do nothing to the picker, and close it once the page is back.
  await display('none')
  await page.keyboard.press('Escape')
  await display('')
  expect(await button('收起表情').count()).toBe(1)
  await page.keyboard.press('Escape')
  await button('收起表情').waitFor({ state: 'detached' })
})

test('an emoji is typed, a sticker is sent at once, and the picker remembers both tab and sticker', async () => {
  const { page, input, button, posted } = await aComposer()
  await button('表情').click()
  // The arrow moves from 😀 to another emoji in the grid, and Enter types the one it reached.
  await button('开心 😀').press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => input.textContent()).toBe('🙏')

  await button('表情').click()
  await page.getByRole('tab', { name: 'Pim' }).click()
  // The sticker goes out as a message of its own. The emoji typed before is neither sent with it
  // nor removed from the input.
  await button('发送表情 收到啦').click()
  await expect
    .poll(() => posted().map(({ body }) => body))
    .toMatchObject([{ parts: [{ sticker_id: 'vl.pimbud.received' }] }])
  expect(await accessibilityProblems(page)).toEqual([])
  await button('表情').click()
  expect(await button('收起表情').count()).toBe(0)
  expect(await input.textContent()).toBe('🙏')

  await button('表情').click()
  await page.getByRole('tab', { name: 'Pim', selected: true }).waitFor()
  // The recent ones hold just the sticker that was sent above.
  await button('最近').click()
  expect(await page.getByRole('button', { name: /^发送表情/ }).count()).toBe(1)
  await page.keyboard.press('Escape')
  expect(await button('收起表情').count()).toBe(0)
})
