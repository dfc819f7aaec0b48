/*
 * Works through conversations that run on a cloud computer: attachments and reports, approvals and
 * questions, queued messages, long histories, quitting midway and sharing. Most tests enter
 * through `inCloudSession`, which can give the computer a past before anyone signs in. The model's
 * answers are queued ahead of the message they belong to, and a silent step, with or without a
 * promise to end it, keeps a turn open while the window is used. Where it matters, the computer
 * itself is asked how a turn ended, so that a window showing stale state can't pass.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { beginCloudProject, press, see } from '../support/journeys/cloud-journey.ts'
import { type Journey, lookAt, prepareJourney, startJourney } from '../support/journeys/journey.ts'
import { aSecondWindow, entryOf } from '../support/journeys/messenger-journey.ts'
import { openShare, sendShare, tickRecipients } from '../support/journeys/share-journey.ts'
import { enterNewProject, startAnotherTask, weightsTable } from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, pastePicture, signIn } from '../support/person.ts'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { TestMessenger } from '../support/services/messenger.ts'
import { steps } from '../support/services.ts'

/**
 * For polls on things that pass through the cloud computer or a download, which can outlast the
 * usual limit of a poll.
 */
const patience = { timeout: 40_000 }

const logOf = (journey: Journey) => journey.control('log', '云端消息')

/**
 * The button has another name while a task runs or a queued message is edited, so callers can pass
 * the one they expect.
 */
async function send(journey: Journey, text: string, button = '发送'): Promise<void> {
  await journey.control('textbox', '会话输入').fill(text)
  await press(journey, button)
}

/** Signed in, with the session of a computer that `prepare` has worked on. */
async function inCloudSession(
  offer: 'standard' | 'basic',
  prepare?: (computer: TestComputer, journey: Journey) => Promise<void>,
) {
  const journey = await prepareJourney()
  const [computer] = await Promise.all([TestComputer.start(journey.services, { offer }), journey.start()])
  // Runs before the sign-in, so the window meets these turns as history and doesn't see them
  // arrive.
  await prepare?.(computer, journey)
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '云端电脑')
  await press(journey, '打开项目 云端低氧')
  await journey.control('textbox', '会话输入').waitFor()
  return { journey, computer }
}

test('on a new computer an attached table becomes a report, which is edited, downloaded and quoted', async () => {
  const journey = await startJourney()
  const { page, services, installation } = journey
  const tablePath = join(installation.folder, '体重.csv')
  const savedPath = join(installation.folder, '报告.md')
  await writeFile(tablePath, weightsTable)
  await beginCloudProject(journey, '小鼠体重')
  await press(journey, '创建项目')
  await logOf(journey).getByText('描述希望在当前项目完成的任务。').waitFor()
  await press(journey, '展开「小鼠体重」的会话')
  const sidebarEntry = page.locator('.vrd-session-entry')
  await sidebarEntry.click({ button: 'right' })
  await journey.control('menuitem', '固定到折叠栏').click()

  // The button is pressed inside the callback so that the file chooser it opens is already being
  // waited for.
  await journey.chooseFiles([tablePath], () => press(journey, '添加附件'))
  await journey.control('group', '待发送附件').getByText('1 KB').waitFor()
  await send(journey, '分析这个表格')
  await journey.control('region', '交付文件').getByRole('button', { name: 'figure.svg' }).click()
  await page.locator('[data-previewed-path$="figure.svg"]').waitFor()
  await lookAt(journey, 'figure')
  await sidebarEntry.click({ button: 'right' })
  // The entry now offers to unpin, which shows that pinning took effect. Escape closes the menu
  // without choosing it.
  await journey.control('menuitem', '取消固定到折叠栏').waitFor()
  await page.keyboard.press('Escape')

  await journey.control('region', '交付文件').getByRole('button', { name: 'report.md' }).click()
  // An `img` inside the text preview means that the report's picture was shown, not just its
  // Markdown source.
  await page.locator('.vrd-text-preview img').waitFor()
  await lookAt(journey, 'report')
  await press(journey, '编辑')
  const editor = journey.control('textbox', '文件编辑器')
  expect(await editor.inputValue()).toContain('| weight | 4 | 25.75 |')
  // Moves to the end of the file, so that the added line is the last one. The check of the saved
  // copy expects it there.
  await editor.press('Control+End')
  await page.keyboard.insertText('\n已复核。')
  await page.keyboard.press('Control+s')
  // The mark for unsaved changes has to go before the download, which might otherwise fetch the
  // report without the new line.
  await journey.control('img', '未保存').waitFor({ state: 'detached' })
  await lookAt(journey, 'editor')
  await journey.saveAs(savedPath, () => press(journey, '下载'))
  // Until the file has been written, a failed read counts as empty text and the poll goes on. The
  // pattern wants the old figure and the added line, in that order.
  await expect.poll(() => readFile(savedPath, 'utf8').catch(() => ''), patience).toMatch(/25\.75[\s\S]*已复核。$/)

  await journey.saveAs(`${savedPath}.csv`, () => press(journey, '预览附件 体重.csv'))
  // The attachment must come back from the cloud exactly as it was uploaded.
  await expect.poll(() => readFile(`${savedPath}.csv`, 'utf8').catch(() => ''), patience).toBe(weightsTable)

  await journey.control('textbox', '会话输入').click()
  const create = { width: 64, height: 48, channels: 3, background: 'teal' } as const
  // A real PNG is drawn for this, since the preview below waits for an actual picture.
  await pastePicture(page, await sharp({ create }).png().toBuffer())
  await journey
    .control('button', /^预览图片/)
    .locator('img')
    .waitFor()
  await lookAt(journey, 'attachment')
  services.model.next([steps.say('看到了。')])
  await press(journey, '发送')
  await see(journey, '看到了。')
  await journey.control('button', /^查看图片/).waitFor()
  await press(journey, '引用')
  await lookAt(journey, 'conversation')

  await journey.restart()
  await chooseFromAccountMenu(journey.page, '云端电脑')
  await press(journey, '打开项目 小鼠体重')
  // The quotation was put in the input but not sent. It has to survive the restart as a draft,
  // with the report's path and the line breaks around it.
  await expect
    .poll(() => journey.control('textbox', '会话输入').inputValue(), patience)
    .toBe('\n云端项目文件："演示结果/report.md"\n')
})

test('an approval, a question, a queued message that is edited, a stop, sub-agents, and a start under new terms', async () => {
  const { journey, computer } = await inCloudSession('basic')
  const { services } = journey
  await send(journey, '运行一条需要我批准的命令')
  await see(journey, '等待你的答复')
  await lookAt(journey, 'approval')
  await press(journey, '允许本次')
  await see(journey, '这台电脑的系统是 Linux')

  await send(journey, '问我一个问题')
  await journey.control('textbox', /自定义答复$/).fill('TPM 再取对数')
  await lookAt(journey, 'question')
  await press(journey, '提交答复')
  await see(journey, '收到的答复是“TPM 再取对数”')

  const mayGoOn = deferred()
  // Two answers, one for each turn. The first goes silent until `mayGoOn` is resolved, which
  // leaves time to edit the queue. The second has no promise to end its silence, so that turn has
  // to be stopped.
  services.model.next([steps.say('正在比较'), steps.silence(mayGoOn.promise)], [steps.say('正在画图'), steps.silence()])
  await send(journey, '比较两组')
  await see(journey, '正在比较')
  await send(journey, '再画图', '加入队列')
  // The queued message can be acted on once its buttons are enabled, so the menu isn't opened
  // earlier.
  await expect.poll(() => journey.control('button', '删除待发送消息').isEnabled(), patience).toBe(true)
  await press(journey, '待发送消息操作')
  await journey.control('menuitem', '返回输入框编辑').click()
  await see(journey, '编辑待发送消息')
  await lookAt(journey, 'queue')
  await send(journey, '再画火山图', '保存队列编辑')
  await journey.control('button', '停止任务').waitFor()
  // Released after the edit is saved. Any sooner, the queued message could be sent with its old
  // text.
  mayGoOn.resolve()
  await see(journey, '正在画图')
  await logOf(journey).getByText('再画火山图').waitFor()
  await press(journey, '停止任务')
  // Asks the computer, because the window could show the task as stopped while it went on there.
  await computer.page(({ status }) => status === 'interrupted')

  await send(journey, '让两个子智能体分头查看项目')
  await see(journey, '两个子智能体的结果')
  await press(journey, '启动了 清点文件 子智能体')
  await journey
    .control('region', '子智能体')
    .getByRole('article')
    .getByText(/项目里共有 \d+ 个文件/)
    .waitFor()
  await lookAt(journey, 'sub-agent')
  await press(journey, '关闭子智能体面板')

  await computer.power('stop')
  // The terms are changed while the computer is off, so the next start has to ask for consent to
  // them before it goes ahead.
  services.office.computers.tariff.revise()
  await see(journey, '云端电脑已停止，项目和会话记录仍保留。')
  await lookAt(journey, 'stopped')
  await press(journey, '启动电脑')
  await press(journey, '确认并启动')
  await computer.untilState('ready')
})

test('older history is loaded by scrolling and by a search, and a message starts the stopped computer', async () => {
  const { journey, computer } = await inCloudSession('standard', async (computer, { services }) => {
    for (const turn of [1, 2, 3, 4, 5]) {
      // Each turn gets twelve pairs of a thought and a line, so 24 steps, with samples numbered 0
      // to 11. Five such turns are more than the window loads at first.
      services.model.next(
        Array.from({ length: 12 }, (_, line) => [
          steps.think('核对'),
          steps.say(`第 ${turn} 批的样本 ${line} 合格。`),
        ]).flat(),
      )
      await computer.send(`检查第 ${turn} 批`)
      // The status may still be that of the turn before, so the last line of this turn is required
      // as well.
      await computer.page(
        ({ status, items }) => status === 'completed' && items.at(-1)?.text.includes(`${turn} 批的样本 11`),
      )
    }
  })
  const { page, services } = journey
  const turns = logOf(journey).locator('.vrd-turn')
  await see(journey, '第 5 批的样本 11')
  // Batches 4 and 5 are loaded at first. Scrolling to the top brings in 3 and 2, which makes four
  // turns, and batch 1 is left for the search to fetch.
  expect(await turns.count()).toBe(2)
  await logOf(journey).press('Home')
  await expect.poll(() => turns.count(), patience).toBe(4)
  // The whole element has to lie within the window's height. Reading its position this way doesn't
  // scroll to it, as a click would.
  const isInView = (text: string) =>
    logOf(journey)
      .getByText(text)
      .evaluate(
        element => element.getBoundingClientRect().top > 0 && element.getBoundingClientRect().bottom < innerHeight,
      )
  // Older turns were added above. The reader's place must stay on screen and not be pushed away by
  // them.
  expect(await isInView('第 4 批的样本 5 ')).toBe(true)

  await press(journey, '搜索当前会话')
  await journey.control('textbox', '搜索当前会话内容').fill('第 1 批的样本 7')
  await see(journey, /^1 条匹配消息$/)
  await page.keyboard.press('Enter')
  await expect.poll(() => isInView('第 1 批的样本 7'), patience).toBe(true)
  await lookAt(journey, 'search')
  await page.keyboard.press('Escape')

  await computer.power('stop')
  services.model.next([steps.say('电脑已经醒来。')])
  // No start button is pressed here: the message alone has to wake the computer.
  await send(journey, '继续')
  await see(journey, '电脑已经醒来。')
  // The five batches, which the search completed, and the new message.
  expect(await turns.count()).toBe(6)
})

test('the application quits in the middle of a task, and later finds the answer unread beside a local one', async () => {
  const { journey, computer } = await inCloudSession('standard')
  const { services } = journey
  const mayAnswer = deferred()
  services.model.next([steps.say('正在比对'), steps.silence(mayAnswer.promise), steps.say('比对完成。')])
  await send(journey, '比对序列')
  await see(journey, '正在比对')
  // With nothing but cloud projects the next window would open on the answer, and so read it.
  await enterNewProject(journey, '小鼠肝脏')
  await journey.control('button', '网页').waitFor()
  await journey.quit()
  // The answer is finished after the application has gone, so no window can have seen it arrive.
  mayAnswer.resolve()
  await computer.page(({ status }) => status === 'completed')

  await journey.start()
  // Keeps the local task running, so that the panel has a local session to list beside the unread
  // one.
  services.model.next([steps.say('正在分析'), steps.silence()])
  await startAnotherTask(journey, '差异表达分析')
  await see(journey, '正在分析')
  const panel = journey.control('dialog', '运行状态')
  const unread = panel.getByRole('button', { name: /比对序列.*未读/ })
  await chooseFromAccountMenu(journey.page, '运行状态')
  await unread.waitFor()
  await lookAt(journey, 'unread')
  await unread.click()
  await logOf(journey).getByText('比对完成。').waitFor()

  await chooseFromAccountMenu(journey.page, '运行状态')
  // The panel must be open before the unread entry is checked, or its absence would prove nothing.
  await panel.waitFor()
  await unread.waitFor({ state: 'detached' })
  await panel.getByRole('button', { name: /小鼠肝脏 · 本地/ }).click()
  await press(journey, '停止执行')
})

test('a cloud answer is shared with a friend, and rated', async () => {
  const { journey } = await inCloudSession('standard')
  const { services } = journey
  const friend = services.addAccount({ nickname: '苏禾' })
  // The friendship is set up directly in the services, since only the sharing is under test here.
  new TestMessenger(services).befriend(services.trial, friend)
  services.model.next([steps.say('低氧组上调了 12 个基因。')])
  await send(journey, '比较两组')
  await press(journey, '点踩回答')
  await press(journey, '关闭反馈')
  // Closing the feedback form must not take back the rating itself.
  await journey.page.getByTitle('取消点踩').waitFor()

  await press(journey, '分享对话')
  // Sharing the conversation starts with nothing ticked, out of one message and one answer. It is
  // cancelled, and the answer is forwarded on its own instead.
  await see(journey, '已选 0 / 2 段对话')
  await press(journey, '取消')
  await press(journey, '转发回答')
  await tickRecipients(journey, '好友：苏禾')
  await lookAt(journey, 'share')
  await sendShare(journey, '云端的结果')

  const reader = await aSecondWindow(journey, friend)
  await entryOf(reader, services.trial.nickname).click()
  const viewer = await openShare(reader, '云端的结果')
  await viewer.getByText('低氧组上调了 12 个基因。').waitFor()
  // The shared answer also names the project it came from.
  expect(await viewer.innerText()).toContain('云端低氧')
})
