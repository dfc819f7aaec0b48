/*
 * Follows conversations between two people through the window: writing in a group, previewing,
 * dragging out, restarting, working by keyboard, and switching chats or accounts in the middle of
 * a send. The tests act as the trial account, while a second window or direct calls to the
 * messenger service play the friend. Two helpers look behind the screen: storedViews reads what
 * the desktop has cached, and isPlaceStored searches that text for the scroll position. Requests
 * that are held back make the moments of overlap repeatable, so a hold must be set before the
 * action that sends the request.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, narrowWindow } from '../support/journeys/journey.ts'
import {
  aSecondWindow,
  chooseFromMenuOf,
  editorOf,
  enterMessenger,
  entryOf,
  prepareMessenger,
  rowOf,
  showMessenger,
  streamOf,
  write,
} from '../support/journeys/messenger-journey.ts'
import { anotherProgram, dragUntil, screenPointOf } from '../support/machine/other-program.ts'
import {
  chooseFromAccountMenu,
  dropFiles,
  pastePicture,
  pressByKeyboard,
  signIn,
  tabTo,
  typeChinese,
} from '../support/person.ts'
import { sampleFiles } from '../support/services/messenger.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

const patiently = { timeout: 30_000 }

/**
 * Gives the cached views and images as one text, so that a test can search it for content that
 * must or must not be stored. It runs inside the page, where window.desktop is available.
 */
const storedViews = ({ page }: Journey) =>
  page.evaluate(async () => {
    const snapshot = await window.desktop.snapshot()
    // The cache is asked for by the account's revision; a failed snapshot falls back to 0.
    const revision = (snapshot.ok && snapshot.value.account.revision) || 0
    return JSON.stringify([
      await window.desktop.collaborationView({ kind: 'load', revision }),
      await window.desktop.warmCollaborationImages(revision),
    ])
  })

/**
 * Is passed to the page by evaluate, so it can use nothing from this module. One pixel of
 * tolerance absorbs fractions: a row ending at 700.6 in a stream ending at 700 still counts, as
 * 700.6 <= 701.
 */
const isInView = (row: Element) => {
  const stream = row.closest('[role=log]')?.getBoundingClientRect()
  return row.getBoundingClientRect().bottom <= (stream?.bottom ?? 0) + 1
}

/** Whether the stream's scroll position has reached the desktop's cache. */
async function isPlaceStored(journey: Journey): Promise<boolean> {
  // Must stay unrounded, because it is compared as text: a scrollTop of 1234.5 is looked for as
  // "reading":{"top":1234.5, in the cache.
  const top = await streamOf(journey).evaluate(({ scrollTop }) => scrollTop)
  return (await storedViews(journey)).includes(`"reading":{"top":${top},`)
}

test('two colleagues write in a group: mention, picture, file, sticker, quote, recall and editing again', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const group = messenger.group('肝脏代谢组', journey.services.trial, friend)
  await enterMessenger(journey)
  const other = await aSecondWindow(journey, friend)
  for (const person of [journey, other]) await entryOf(person, '肝脏代谢组').click()
  const { page } = journey

  await editorOf(journey).click()
  await page.keyboard.type('@')
  await journey.control('option', '苏禾').click()
  await typeChinese(page, 'kankan', '看看')
  await pastePicture(page, Buffer.from(sampleFiles.gelPicture().bytes))
  // The picture must be in the editor before more is typed, or the second word could end up in
  // front of it.
  await editorOf(journey).getByRole('img').first().waitFor()
  await typeChinese(page, 'tiaodai', '条带')
  await journey.picture('composing')
  await page.keyboard.press('Enter')
  // Mention, words before the picture and words after it must arrive as one message and in this
  // order.
  const composed = streamOf(other)
    .getByRole('article')
    .filter({ hasText: /@苏禾\s*看看.*条带/ })
  await composed.locator('.collaboration-protected-image img').waitFor()

  const table = join(journey.installation.folder, '计数 表.csv')
  // The blank in the file name is deliberate and has to survive the drop and the sending.
  await writeFile(table, 'gene,count\nCidec,39\n')
  // Its notice comes up beside the input, and takes nothing that is dropped there.
  messenger.send(chat, friend, '在吗')
  await page.locator('.vrd-toast').waitFor()
  await dropFiles(editorOf(journey), [table])
  await editorOf(journey).getByText('计数 表.csv').waitFor()
  await page.keyboard.press('Enter')
  await streamOf(other).getByText('计数 表.csv').waitFor()
  await journey.control('button', '表情').click()
  await journey.control('tab', 'Pim').click()
  await journey
    .control('button', /^发送表情/)
    .first()
    .click()
  await streamOf(other).locator('.collaboration-vl-sticker').waitFor()

  // This message is quoted, recalled and edited below, so the later steps depend on its exact
  // words.
  await write(journey, '周四交稿')
  await chooseFromMenuOf(other, rowOf(other, '周四交稿'), '引用')
  await write(other, '来不及')
  await rowOf(journey, '来不及').getByRole('button', { name: '查看 林晓 的原消息：周四交稿' }).waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('group')

  // Leaves a second quotation unsent in the other window, so that the recall meets both a sent
  // reply and one still being written.
  await chooseFromMenuOf(other, rowOf(other, '周四交稿'), '引用')
  await chooseFromMenuOf(journey, rowOf(journey, '周四交稿'), '撤回')
  await other.page.getByText('林晓撤回了一条消息').waitFor()
  await rowOf(other, '来不及').getByText('原消息已不可用').waitFor()
  await other.control('group', '正在回复').getByText('原消息已不可用').waitFor()
  // Looks at the markup and not just the visible text, because a quotation also carries the
  // original words in its button's name.
  expect(await other.page.locator('main').innerHTML()).not.toContain('周四交稿')
  // Brings the recalled words back into the editor, where the addition turns them into 周四交稿，改周五.
  await journey.control('button', '重新编辑').click()
  await typeChinese(page, 'gaizhouwu', '，改周五')
  await page.keyboard.press('Enter')
  await rowOf(other, '周四交稿，改周五').waitFor()
  // The six are the composed message, the table, the sticker, the recalled message, the reply and
  // the edited one. The recalled one still counts, and 在吗 went to the private chat.
  expect(messenger.texts(group)).toHaveLength(6)

  await other.page.setViewportSize(narrowWindow)
  // Content wider than its bubble gives a positive number; 0 means that all of it fits in the
  // narrow window.
  const overhangOf = (bubble: Element) => bubble.scrollWidth - bubble.clientWidth
  expect(await composed.locator('.collaboration-bubble').evaluate(overhangOf)).toBe(0)
})

test('pictures are paged, zoomed and copied; each kind of file is previewed, and saved to disk and drive', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const paper = sampleFiles.pdf()
  const send = (said: Parameters<typeof messenger.send>[2]) => messenger.send(chat, friend, said)
  send(sampleFiles.cellPicture())
  // Puts 120 messages between the first picture and the others, so that paging through the
  // pictures has to bridge a long stretch of chat.
  messenger.fill(chat, 120)
  send(sampleFiles.microscopeTiff())
  for (const file of [paper, sampleFiles.zip(), sampleFiles.textFile('方法.md', '# 染色\n\n<b>避光</b>')]) send(file)
  // Begins like a PDF but holds nothing that can be parsed, to bring up the preview's error text.
  send({ ...sampleFiles.pdf('损坏.pdf'), bytes: Buffer.from('%PDF-1.4 nothing') })
  const gelId = send(sampleFiles.gelPicture())
  await enterMessenger(journey)
  const { page } = journey
  const dialog = page.getByRole('dialog')
  await entryOf(journey, '苏禾').click()

  await streamOf(journey).getByRole('img', { name: '凝胶.png' }).click()
  await dialog.getByRole('img', { name: '凝胶.png' }).dblclick()
  await dialog.getByText('200%').waitFor()
  await journey.control('button', '复制图片').click()
  await dialog.getByText('图片已复制').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('viewer')
  // The pictures were sent as 细胞.png, 显微图像.tif, 凝胶.png, so going left from the last one meets them
  // in reverse.
  for (const name of ['显微图像.tif', '细胞.png']) {
    await page.keyboard.press('ArrowLeft')
    await dialog.getByRole('img', { name }).waitFor()
  }
  await dialog.getByText('已到第一张').waitFor()
  await page.keyboard.press('Escape')

  // A text that each preview must show. For the ZIP it is the name of an entry, and for the
  // Markdown file the tags themselves must be readable instead of making the word bold.
  const shown = {
    '实验方案.pdf': 'A made-up sample',
    '数据.zip': '说明.txt',
    '方法.md': '<b>避光</b>',
    '损坏.pdf': 'PDF 解析失败',
  }
  for (const [name, text] of Object.entries(shown)) {
    await journey.control('button', `打开文件 ${name}`).click()
    await dialog.getByText(text).waitFor()
    await journey.picture(name)
    await journey.control('button', '关闭文件预览').click()
  }

  // The view cache has lost the paths for downloading and saving.
  await journey.restart()
  await showMessenger(journey)
  // From here on the window is reached through journey, since page and dialog were taken before
  // the restart.
  const card = () => journey.control('button', '打开文件 实验方案.pdf')
  const saved = join(journey.installation.folder, 'saved.pdf')
  await journey.saveAs(saved, () => chooseFromMenuOf(journey, card(), '保存到本地'))
  // While the file does not exist yet the read yields undefined and the poll goes on. Comparing
  // all bytes also rules out a half-written file.
  await expect.poll(() => readFile(saved).catch(() => undefined), patiently).toEqual(Buffer.from(paper.bytes))
  await chooseFromMenuOf(journey, card(), '保存到云盘')
  await journey.page.getByText('实验方案.pdf 已保存到云盘').waitFor()

  await streamOf(journey).getByRole('img', { name: '凝胶.png' }).click()
  await journey.page.getByRole('dialog').getByRole('img', { name: '凝胶.png' }).waitFor()
  // Recalled while the viewer has it open, so both the viewer and the stream behind it must give
  // the picture up.
  messenger.recall(chat, friend, gelId)
  await journey.page.getByText('图片已撤回或不可访问。').waitFor()
  expect(await journey.page.getByRole('img', { name: '凝胶.png' }).count()).toBe(0)
})

test('a friend’s file and a group’s picture are dragged into another program, under their own names', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const paper = sampleFiles.pdf()
  const gel = sampleFiles.gelPicture()
  messenger.send(chat, friend, paper)
  messenger.send(messenger.group('成像群', friend, journey.services.trial), friend, gel)
  await enterMessenger(journey)
  const program = await anotherProgram(journey)

  // The key is the title of the conversation in which the file was sent.
  for (const [title, file] of Object.entries({ 苏禾: paper, 成像群: gel })) {
    await entryOf(journey, title).click()
    // Waits for the ready state on the element holding this file's button, since a drag begun
    // earlier would have no file to hand over.
    const source = streamOf(journey).locator('[data-drag-state=ready]', {
      has: journey.page.getByRole('button', { name: file.name }),
    })
    // Before any drop the path counts as empty and matches no name. Should the first file's path
    // still be there in the second round, 实验方案.pdf does not equal 凝胶.png, so the drag is not taken
    // as done too early.
    const hasArrived = async () => basename((await program.droppedPath()) ?? '') === file.name
    await dragUntil(journey, await screenPointOf(source), program.point, hasArrived)
    expect(await readFile((await program.droppedPath()) ?? '')).toEqual(Buffer.from(file.bytes))
  }
})

test('a restart returns to the same place and draft, without what was withdrawn meanwhile; an outage loses nothing', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { services } = journey
  const group = messenger.group('成像群', friend, services.trial)
  messenger.send(group, friend, ['群里的秘密', sampleFiles.gelPicture()])
  messenger.fill(chat, 300)
  // Sent after the 300 others, so it is the newest message and on screen when the chat opens.
  const secretId = messenger.send(chat, friend, '私聊的秘密')
  await enterMessenger(journey)
  await entryOf(journey, '成像群').click()
  // The group has to be opened and its picture loaded, so that both are in the cache before they
  // are withdrawn.
  await streamOf(journey).getByRole('img', { name: '凝胶.png' }).waitFor()
  await entryOf(journey, '苏禾').click()
  await rowOf(journey, '私聊的秘密').waitFor()
  await editorOf(journey).click()
  await journey.page.keyboard.insertText('写到一半')

  const read = rowOf(journey, '消息 200')
  await streamOf(journey).hover()
  // Scrolls up 400 pixels at a time until message 200 is in the page. The mouse stays over the
  // stream, so each poll moves it further.
  await expect
    .poll(() => journey.page.mouse.wheel(0, -400).then(() => read.count()), { ...patiently, interval: 100 })
    .toBe(1)
  await read.scrollIntoViewIfNeeded()
  await journey.control('button', '回到最新').waitFor()
  // A missing row gives -1, which keeps the poll going until the message is there.
  const placeOf = async () => Math.round((await rowOf(journey, '消息 200').boundingBox())?.y ?? -1)
  const place = await placeOf()
  await journey.picture('reading')
  // A precision of -0.5 allows a difference below 10^0.5 / 2, about 1.58. As placeOf rounds to
  // whole pixels, one pixel off passes and two do not.
  await expect.poll(placeOf, patiently).toBeCloseTo(place, -0.5)
  // The quit below must not come before the place has been stored, or there would be nothing to
  // return to.
  await expect.poll(() => isPlaceStored(journey), patiently).toBe(true)
  // Both secrets must be in the cache now, in either order; otherwise their absence after the
  // restart would prove nothing.
  expect(await storedViews(journey)).toMatch(/私聊的秘密.*群里的秘密|群里的秘密.*私聊的秘密/)

  // Typed right before quitting, so the draft must be kept even when there is hardly any time to
  // store it.
  await journey.page.keyboard.insertText('就退出')
  await journey.quit()
  // Both withdrawals happen while the app is closed, so it can learn of them only after its start.
  messenger.recall(chat, friend, secretId)
  messenger.removeFrom(group, friend, services.trial)
  await journey.start()
  await showMessenger(journey)
  await expect.poll(placeOf, patiently).toBeCloseTo(place, -0.5)
  await expect.poll(() => editorOf(journey).innerText(), patiently).toContain('写到一半就退出')
  // Neither the words nor the data of the group's picture may be left in the cache.
  await expect.poll(() => storedViews(journey), patiently).not.toMatch(/秘密|image\/png/)
  expect(await entryOf(journey, '成像群').count()).toBe(0)

  await journey.control('button', '回到最新').click()
  await journey.page.getByText('对方撤回了一条消息').waitFor()
  await services.stop()
  await editorOf(journey).click()
  // Written during the outage. Both the draft and the messages already shown have to remain.
  await journey.page.keyboard.insertText('，还在')
  await rowOf(journey, '消息 300').waitFor()
  await services.resume()
  // Sent by the friend after the outage; its arrival shows that the window has found its
  // connection again.
  messenger.send(chat, friend, '我回来了')
  await rowOf(journey, '我回来了').waitFor()
  expect(await editorOf(journey).innerText()).toContain('写到一半就退出，还在')
})

test('with the keyboard alone: a first message to a friend, its menu, a mark as unread, and the support contact', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger({ samples: ['collaboration'] })
  const { services } = journey
  const stranger = services.addAccount({ nickname: '何田' })
  messenger.befriend(services.trial, stranger)
  messenger.send(chat, friend, '在吗')
  await enterMessenger(journey)
  const { page } = journey
  await entryOf(journey, '苏禾').getByLabel('1 条未读消息').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('inbox')

  await tabTo(journey.control('searchbox', '搜索会话和联系人'))
  await typeChinese(page, 'hetian', '何田')
  await pressByKeyboard(journey.control('button', '何田 联系人 · 发起私聊'))
  await page.getByText('还没有消息，发一句问候吧').waitFor()
  await tabTo(editorOf(journey))
  await typeChinese(page, 'nihao', '你好')
  await page.keyboard.press('Enter')
  await rowOf(journey, '你好').waitFor()
  // Sending must leave the focus in the editor, because the next step counts on tabbing back from
  // there.
  await editorOf(journey).and(page.locator(':focus')).waitFor()
  await tabTo(rowOf(journey, '你好'), 'Shift+Tab')
  // Opens the context menu of the focused row without a mouse.
  await page.keyboard.press('Shift+F10')
  await pressByKeyboard(journey.control('menuitem', 'Pin 消息'))
  await rowOf(journey, '你好').getByLabel('已 Pin').waitFor()
  expect(messenger.texts(messenger.direct(services.trial, stranger))).toEqual(['你好'])

  // The search still says 何田, so it is cleared to bring 苏禾 back into the list.
  await tabTo(journey.control('searchbox', '搜索会话和联系人'), 'Shift+Tab')
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Backspace')
  await pressByKeyboard(entryOf(journey, '苏禾'))
  await expect.poll(() => messenger.unreadCount(chat), patiently).toBe(0)
  await pressByKeyboard(entryOf(journey, '苏禾'), 'Shift+F10')
  // The chat stays open while it is marked as unread. The two messages that follow appear in it
  // but must not be counted as read, hence the 2 below, until the entry is chosen again.
  await pressByKeyboard(journey.control('menuitem', '标为未读'))
  for (const text of ['在忙吗', '看到请回']) {
    messenger.send(chat, friend, text)
    await rowOf(journey, text).waitFor()
  }
  expect(messenger.unreadCount(chat)).toBe(2)
  await pressByKeyboard(entryOf(journey, '苏禾'))
  await expect.poll(() => messenger.unreadCount(chat), patiently).toBe(0)

  await chooseFromAccountMenu(page, '问题反馈')
  // The friend's chat must have left the page before writing, or the message could go to the
  // friend.
  await rowOf(journey, '看到请回').waitFor({ state: 'detached' })
  await write(journey, '预览打不开')
  // One article is the message just written, so the wait is for a second one beside it.
  await streamOf(journey).getByRole('article').nth(1).waitFor()
  await journey.picture('support')
})

test('a notice leads to its message; a send that is overtaken by a switch reaches only its own recipient', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { services } = journey
  const stranger = services.addAccount({ nickname: '何田' })
  messenger.befriend(services.trial, stranger)
  messenger.group('课题组', services.trial, friend)
  messenger.fill(chat, 80)
  await enterMessenger(journey)
  const { page } = journey
  await entryOf(journey, '苏禾').waitFor()

  await journey.control('button', '新建会话').click()
  await journey.control('menuitem', '发起私聊').click()
  await journey.control('button', '何田 联系人 · 发起私聊').click()
  // The conversation with 何田 is created by its first message, so holding this request stops the
  // send before it has a place to go.
  const opening = services.hold('POST /api/v1/collaboration/direct-conversations')
  await write(journey, '只给何田')
  await opening.arrived
  // Switches chats while the request is held; releasing it afterwards makes the answer arrive with
  // 苏禾 on the screen.
  await entryOf(journey, '苏禾').click()
  await rowOf(journey, '消息 80').waitFor()
  opening.release()
  await entryOf(journey, '何田').getByText('只给何田').waitFor()
  // Asks both the service and the screen, since a message could be shown in the wrong chat without
  // having been sent there.
  expect(messenger.texts(chat)).not.toContain('只给何田')
  expect(await rowOf(journey, '只给何田').count()).toBe(0)

  await entryOf(journey, '课题组').click()
  const sending = services.hold(/^POST .*research-groups.*messages$/)
  await write(journey, '给大家')
  await sending.arrived
  await entryOf(journey, '苏禾').click()
  await rowOf(journey, '消息 80').waitFor()
  // Ends the held send in a failure while another chat is open.
  await services.stop()
  // Attached is enough: the failure must be recorded in the page, but the next check demands that
  // no notice of it is visible in this chat.
  await page.getByText('第 1/1 项发送失败').waitFor({ state: 'attached' })
  expect(await page.getByText('群消息发送失败').filter({ visible: true }).count()).toBe(0)
  await services.resume()

  await entryOf(journey, '何田').click()
  // Leaves the messenger, so that the new message is announced by a notice that can be clicked.
  await journey.control('button', '新建任务').click()
  messenger.send(chat, friend, '请看这条')
  await page.locator('.vrd-toasts').getByRole('button').first().click()
  await rowOf(journey, '请看这条').waitFor()
  messenger.send(chat, friend, '还有这条')
  // After the jump from the notice, the stream must still follow messages that arrive later.
  await expect.poll(() => rowOf(journey, '还有这条').evaluate(isInView)).toBe(true)
})

test('an account that is switched at any wait of a send sends nothing in the other’s name, and shows nothing of it', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { services } = journey
  const successor = services.addAccount({ nickname: '何田' })
  // Both accounts have a chat with the same friend, so a message that changes sides would turn up
  // under a title that looks right.
  const ownChat = messenger.direct(successor, friend)
  await enterMessenger(journey)
  const { page } = journey
  async function changeTo(account: typeof successor) {
    // The event tells the page of the change, which the logout is followed by here without going
    // through the menu.
    await page.evaluate(() => window.desktop.logout().then(() => dispatchEvent(new Event('vrd:account-changed'))))
    await signIn(page, account)
    await showMessenger(journey)
    await entryOf(journey, '苏禾').click()
  }

  await entryOf(journey, '苏禾').click()
  // Three requests of one send, each held in its own round, so that the account changes at a
  // different stage every time.
  for (const wait of [/GET .*collaboration\/bootstrap/, /composition-files$/, /composed-messages$/]) {
    await editorOf(journey).click()
    await page.keyboard.insertText('林晓的图')
    await pastePicture(page, Buffer.from(sampleFiles.gelPicture().bytes))
    await editorOf(journey).getByRole('img').first().waitFor()
    const held = services.hold(wait)
    await page.keyboard.press('Enter')
    await held.arrived
    await changeTo(successor)
    // The answer comes back when the successor is already signed in, and must change nothing in
    // their chat.
    held.release()
    await page.getByText('还没有消息，发一句问候吧').waitFor()
    await editorOf(journey).waitFor()
    expect(await page.locator('main').innerText()).not.toContain('林晓的图')

    await changeTo(services.trial)
    // The interrupted send has waited for its own account and goes on when asked. The round ends
    // once neither progress nor failure is shown, so the next one starts with nothing pending.
    await journey.control('button', '继续重试').click()
    await page.getByText(/正在发送第|项发送失败/).waitFor({ state: 'detached' })
  }
  // Three rounds leave three messages, one for each interrupted send, so none was lost and none
  // was sent twice.
  expect(messenger.texts(chat).length).toBe(3)
  expect(messenger.texts(ownChat, successor)).toEqual([])
})
