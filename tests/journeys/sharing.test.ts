/*
 * Follows shares from one account to another, with a window of the app for each, and checks in the
 * reader's window what really arrives. The first test shares answers, a conversation, files, a
 * paper and a drive folder, then revokes one share and lets another expire. The second forwards
 * messages singly and merged, and resumes a forward that was interrupted. Steps build on earlier
 * ones: shares are reopened by title, and the final list of messages reflects everything sent to
 * that chat. A sender's action is therefore followed by a wait on the reader's side.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { chooseFromRowMenu, driveOf, openDrive } from '../support/journeys/drive-journey.ts'
import { type Journey, lookAt, narrowWindow } from '../support/journeys/journey.ts'
import {
  aSecondWindow,
  chooseFromMenuOf,
  enterMessenger,
  entryOf,
  prepareMessenger,
  rowOf,
  showMessenger,
  streamOf,
} from '../support/journeys/messenger-journey.ts'
import { closeShare, openShare, pickerOf, sendShare, tickRecipients } from '../support/journeys/share-journey.ts'
import { sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { resizeWindow } from '../support/journeys/web-pages.ts'
import { openApp, pastePicture, pressByKeyboard, signIn, tabTo } from '../support/person.ts'
import { sampleFiles } from '../support/services/messenger.ts'
import { faults, steps } from '../support/services.ts'

const gel = sampleFiles.gelPicture()
const table = 'sample,weight\na,21\nb,28\n'
/**
 * Holds bold text, a link, a table and a formula, so that one answer shows how a share renders
 * each of them.
 */
const verdict =
  '第 3 泳道是**阳性**克隆，见[方法](https://example.org/m)。\n\n| 泳道 | 大小 |\n| --- | --- |\n| 3 | $0.9$ kb |'
const longJourneyMs = 400_000

const press = (journey: Journey, name: string | RegExp) => journey.control('button', name).click()
/**
 * Matches the whole path, so '结果' finds the folder and not the files inside it.
 */
const fileRowOf = ({ page }: Journey, path: string) => page.locator(`[data-file-path="${path}"]`)

/** The sender has a project with a figure and results, and two finished turns. The reader has their conversation open. */
async function aSenderAndAReader() {
  const { journey: sender, messenger, friend, chat } = await prepareMessenger({ samples: ['literature'] })
  const { services, installation } = sender
  const group = messenger.group('肝脏代谢组', services.trial, friend)
  messenger.send(chat, friend, '结果出来了吗？')
  const folder = join(installation.folder, '敲除株')
  await mkdir(join(folder, '结果/图'), { recursive: true })
  // The draft is there to be left out by choice, and the name with a leading dot to be left out by
  // the app.
  const files = {
    '结果/图/gel.png': gel.bytes,
    '结果/weights.csv': table,
    '结果/草稿.txt': '未完成',
    '结果/.token': 'x',
  }
  for (const [path, content] of Object.entries(files)) await writeFile(join(folder, path), content)
  // Replies are used up in order and must be queued before the task starts. The first turn takes
  // two, the call for the picture and the remark after it, and the second turn takes the verdict.
  services.model.next(
    [steps.call('view_image', { path: '结果/图/gel.png' })],
    [steps.say('条带清楚。')],
    [steps.say(verdict)],
  )
  const [reader] = await Promise.all([aSecondWindow(sender, friend), sender.start()])
  await entryOf(reader, services.trial.nickname).click()
  await signIn(sender.page, services.trial)
  await startTask(sender, folder, '看看胶图')
  await untilTurnsEnded(sender, 1)
  await sender.page.locator('.vrd-agent-composer textarea').click()
  await pastePicture(sender.page, Buffer.from(gel.bytes))
  // Waits until the picture is attached, since a message sent sooner could go without it.
  await sender.page.locator('.vrd-agent-composer img').waitFor()
  await sendMessage(sender, '哪个克隆是阳性？')
  await untilTurnsEnded(sender, 2)
  return { sender, reader, services, messenger, friend, group }
}

test('answers, a conversation, files and papers reach a colleague as they were chosen', {
  timeout: longJourneyMs,
}, async () => {
  const { sender, reader, services, messenger, friend, group } = await aSenderAndAReader()

  await pressByKeyboard(sender.control('button', '转发回答').last())
  // Opening the picker must put the focus in the search field, because the text that follows goes
  // to whatever has the focus.
  await sender.control('searchbox', '搜索好友或群').and(sender.page.locator(':focus')).waitFor()
  await sender.page.keyboard.insertText('苏')
  await pressByKeyboard(sender.control('checkbox', '选择好友：苏禾'), 'Space')
  await pressByKeyboard(sender.control('checkbox', '全选已加载内容'), 'Space')
  await tabTo(sender.control('textbox', '分享标题'))
  await sender.page.keyboard.insertText('阳性克隆')
  // One day is the lifetime that the last step of this test lets run out.
  await pressByKeyboard(sender.control('button', '1天'))
  await tabTo(sender.control('textbox', '留言'))
  await sender.page.keyboard.insertText('先别外传。')
  await pressByKeyboard(sender.control('button', '高级设置'))
  // Takes the permission away, which is why the reader's try at forwarding this card is turned
  // down later.
  await pressByKeyboard(sender.control('checkbox', '允许再次转发'), 'Space')
  // Closes the advanced settings and leaves the picker open, since sending comes next.
  await sender.page.keyboard.press('Escape')
  await lookAt(sender, 'picker-answer')
  await pressByKeyboard(sender.control('button', '发送给 1 个'))
  // After sending, the focus returns to the button that opened the picker, so someone on the
  // keyboard can carry on from there.
  await sender.control('button', '转发回答').and(sender.page.locator(':focus')).waitFor()

  // A locator is looked up again at each use, so this one also serves for the shares opened later.
  const viewer = await openShare(reader, '阳性克隆')
  await viewer.getByRole('img').waitFor()
  await lookAt(reader, 'viewer-answer')
  // The question travels with its answer. The link has become plain text, so '见方法。' reads straight
  // through and the count of links is zero.
  expect(await viewer.innerText()).toMatch(/先别外传.*哪个克隆是阳性.*见方法。/s)
  // The remark belongs to the first turn, which wasn't chosen, and revoking is for the sender
  // alone.
  expect(await viewer.innerText()).not.toMatch(/条带清楚|撤销分享/)
  expect(await viewer.getByRole('link').count()).toBe(0)
  await closeShare(reader)

  await chooseFromMenuOf(reader, streamOf(reader).getByRole('article').last(), '转发')
  await pickerOf(reader).getByText('消息已失效或没有转发权限，请移除后继续。').waitFor()
  await lookAt(reader, 'picker-not-forwardable')
  await reader.page.keyboard.press('Escape')

  await press(sender, '分享对话')
  await tickRecipients(sender, '最近转发好友：苏禾', '群：肝脏代谢组')
  await sender.control('checkbox', '全选已加载内容').click()
  await press(sender, '预览所选内容')
  await lookAt(sender, 'picker-conversation-preview')
  await sendShare(sender, '整段对话')
  await openShare(reader, '整段对话')
  // This remark was missing from the shared answer, so finding it shows that the whole
  // conversation came along.
  await viewer.getByText('条带清楚。').waitFor()
  await viewer
    .getByTitle(/^查看图片：/)
    .first()
    .click()
  await press(reader, '关闭图像预览')
  await closeShare(reader)
  // The group got the same share once, and its message carries the title as text.
  await expect.poll(() => messenger.texts(group)).toEqual(['整段对话'])

  await press(sender, '文件')
  await chooseFromMenuOf(sender, fileRowOf(sender, '结果'), '分享')
  // Choosing the folder takes in its files, and the second choice takes the draft out again. The
  // reader later receives the two files that remain.
  await tickRecipients(sender, '好友：苏禾', '目录：结果', '文件：结果/草稿.txt')
  expect(await pickerOf(sender).innerText()).not.toContain('.token')
  await lookAt(sender, 'picker-folder')
  // In a narrow window the picker splits into two steps, so a press on the next-step button comes
  // before sending. The width is restored afterwards for the steps that follow.
  await resizeWindow(sender, narrowWindow)
  await press(sender, '下一步')
  await sender.picture('picker-folder-second-step')
  await sendShare(sender)
  await resizeWindow(sender, { width: 1240, height: 820 })

  await openShare(reader, '结果')
  await press(reader, 'weights.csv')
  await viewer.locator('[data-previewed-path]').waitFor()
  await lookAt(reader, 'viewer-folder')
  await press(reader, '关闭文件预览')
  const copy = join(reader.installation.folder, 'copy.png')
  await reader.saveAs(copy, () => press(reader, '下载：结果/图/gel.png'))
  await viewer.getByRole('status').getByText('已保存').waitFor()
  // Compares the bytes, so a picture that was converted or shortened on the way would be noticed.
  expect((await readFile(copy)).equals(gel.bytes)).toBe(true)
  await press(reader, '保存到云盘')
  await reader.control('button', '已保存').waitFor()
  const saved = Object.keys(driveOf(services, friend).digests())
  // Compares bare file names in sorted order, so neither the folder they were saved to nor the
  // order of saving matters.
  expect(saved.map(path => path.split('/').at(-1)).sort()).toEqual(['gel.png', 'weights.csv'])
  await closeShare(reader)

  // Unfolds the folder, so that the row of the file inside it can be found.
  await fileRowOf(sender, '结果').click()
  await chooseFromMenuOf(sender, fileRowOf(sender, '结果/weights.csv'), '分享')
  await tickRecipients(sender, '好友：苏禾')
  // A single file has no title or advanced settings to fill in, and reaches the reader as an
  // ordinary file message.
  expect(await pickerOf(sender).innerText()).not.toMatch(/分享标题|高级设置/)
  await sendShare(sender)
  await reader.control('button', '打开文件 weights.csv').waitFor()

  await openApp(sender.page, '文献库')
  await press(sender, /^细菌氧化应激反应研究进展/)
  await press(sender, '分享')
  await tickRecipients(sender, '好友：苏禾')
  await sender.control('checkbox', '全选已加载内容').click()
  await lookAt(sender, 'picker-paper')
  await sendShare(sender, '一篇综述')
  await openShare(reader, '一篇综述')
  await viewer.getByRole('heading', { name: '细菌氧化应激反应研究进展' }).waitFor()
  await viewer.getByText('摘要', { exact: true }).click()
  await lookAt(reader, 'viewer-paper')
  await closeShare(reader)

  // The folder is made first, as an argument, and the file is put into it.
  driveOf(services).addFile('counts.csv', table, driveOf(services).addFolder('原始计数'))
  await openDrive(sender)
  await chooseFromRowMenu(sender, '原始计数', '分享')
  await tickRecipients(sender, '好友：苏禾', '目录：原始计数')
  await sendShare(sender, '计数')
  await openShare(reader, '计数')
  await reader.control('button', 'counts.csv').waitFor()

  await showMessenger(sender)
  await entryOf(sender, '苏禾').click()
  await openShare(sender, '计数')
  await press(sender, '撤销分享')
  await sender.page.getByText('分享已撤销').waitFor()
  // The reader's viewer was already open when the share was revoked. Opening a file from it must
  // fail all the same, so what was listed before gives no further access.
  await press(reader, 'counts.csv')
  await viewer.getByRole('alert').waitFor()
  await closeShare(reader)
  await openShare(reader, '计数')
  await viewer.getByText('分享已撤销').waitFor()
  await lookAt(reader, 'viewer-revoked')
  await closeShare(reader)
  await lookAt(reader, 'cards')

  await openShare(reader, '阳性克隆')
  await viewer.getByText('先别外传。').waitFor()
  await reader.page.evaluate(() => {
    // 25 hours are 90,000,000 ms, one hour more than the day this share was given. The clock then
    // stands still at that moment for the rest of the page's life, so this has to be the last
    // step.
    const tomorrow = Date.now() + 25 * 3_600_000
    Date.now = () => tomorrow
    // Acts as if the window had come back into view, which makes the viewer look at the time
    // again.
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await viewer.getByText('分享已过期').waitFor()
  // The note disappears with the rest of the content, and no retry is offered, since trying again
  // couldn't help.
  expect(await viewer.innerText()).not.toMatch(/先别外传|重试/)
})

test('messages are forwarded one by one and merged, and a paused share goes on after a restart', {
  timeout: longJourneyMs,
}, async () => {
  const { journey: sender, messenger, friend, chat } = await prepareMessenger({ samples: ['sharing'] })
  const { services } = sender
  const third = services.addAccount({ nickname: '陈默' })
  const source = messenger.direct(services.trial, third)
  const group = messenger.group('肝脏代谢组', third, services.trial)
  // The third message is sent so that it can be left behind, which proves that the selection has
  // an end.
  for (const text of ['引物到了', '周四上机', '这条不转']) messenger.send(source, third, text)
  messenger.send(group, third, '组会改到周五')
  messenger.send(chat, friend, '有消息吗？')
  const [reader] = await Promise.all([aSecondWindow(sender, friend), enterMessenger(sender)])
  await entryOf(reader, services.trial.nickname).click()

  await entryOf(sender, '陈默').click()
  await chooseFromMenuOf(sender, rowOf(sender, '引物到了'), '多选')
  // A click with Shift extends the selection from the message where it began to this one.
  await rowOf(sender, '周四上机').click({ modifiers: ['Shift'] })
  await lookAt(sender, 'selecting')
  await press(sender, '逐条转发')
  await tickRecipients(sender, '好友：苏禾', '群：肝脏代谢组')
  await lookAt(sender, 'picker-messages')
  await sendShare(sender)
  await rowOf(reader, '周四上机')
    .getByText(/^转发自 陈默/)
    .waitFor()
  // The group had one message of its own. The two forwarded ones follow it separately and in their
  // old order.
  await expect.poll(() => messenger.texts(group)).toEqual(['组会改到周五', '引物到了', '周四上机'])

  // The colleague's merged record holds a file and a folder, and is now merged again.
  await entryOf(sender, '周远').click()
  await chooseFromMenuOf(sender, streamOf(sender).getByRole('article').last(), '多选')
  await press(sender, '合并转发')
  await tickRecipients(sender, '好友：苏禾')
  await sendShare(sender, '转给你')
  const viewer = await openShare(reader, '转给你')
  // Each press goes deeper: into the inner record, to its file, and then into the folder and the
  // file there. One step back from the folder must lead to the level where the first file is
  // listed.
  await press(reader, '周远和陈思的聊天记录')
  await press(reader, '引物.csv')
  await viewer.getByText('katG-F').waitFor()
  await lookAt(reader, 'viewer-nested')
  await press(reader, '第一次重复')
  await press(reader, 'od600.csv')
  await viewer.getByText('wild_type').waitFor()
  await press(reader, '返回上一层')
  await reader.control('button', '引物.csv').waitFor()
  await closeShare(reader)

  await entryOf(sender, '肝脏代谢组').click()
  await chooseFromMenuOf(sender, rowOf(sender, '组会改到周五'), '转发')
  await tickRecipients(sender, '好友：苏禾')
  // With a single message there is nothing to merge, so the choice isn't offered.
  expect(await sender.control('button', '合并转发').count()).toBe(0)
  // The message reaches the friend's chat, but the sender's app doesn't learn of it and has to
  // pause the share.
  services.faults.next(/^POST .*\/direct-forward/, faults.loseAnswer())
  await sendShare(sender)
  await entryOf(sender, '苏禾').click()
  await sender.control('button', '重试发送').waitFor()
  // The paused share must be offered again after the restart, so it can't live in the window's
  // memory alone.
  await sender.restart()
  await showMessenger(sender)
  await entryOf(sender, '苏禾').click()
  await sender.control('button', '重试发送').waitFor()
  await lookAt(sender, 'paused')
  await press(sender, '重试发送')
  await Promise.all([rowOf(sender, '组会改到周五').waitFor(), rowOf(reader, '组会改到周五').waitFor()])
  // Once the real message is there, the entry for the unsent one has to go, or the same message
  // would stand there twice.
  await sender.page.locator('.vrd-share-outgoing').waitFor({ state: 'detached' })
  // The message whose answer was lost and which was then sent again appears once, so the retry was
  // recognised as the same share. The merged record appears under its title.
  expect(messenger.texts(chat)).toEqual(['有消息吗？', '引物到了', '周四上机', '转给你', '组会改到周五'])
})
