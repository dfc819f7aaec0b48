/*
 * Drives the message composer as a person would, and checks both what the model is sent and what
 * stays on the screen. The first test reads the body of the last model request, the second works
 * the queue and the session list by keyboard, and the third puts an UpstreamModel in front of an
 * endpoint with scripted replies. Replies are set up before the message that they answer is sent.
 * The turns run on their own, so the tests wait for a number of ended turns before they rely on a
 * result.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { UpstreamModel } from '../../services/model/upstream/upstream-model.ts'
import { aScientist, sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { dropFiles, pastePicture, pressByKeyboard, tabTo, typeChinese } from '../support/person.ts'
import { chunk, refusing, startModelEndpoint, streaming } from '../support/services/model-endpoint.ts'
import { steps } from '../support/services.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

const aPicture = () =>
  sharp({ create: { width: 64, height: 48, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()

test('files are pasted, dropped and removed; the rest reach the model, and the agent shows a file', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  const input = journey.control('textbox', '会话输入')
  // The space in the name is deliberate: the name must reach the model unchanged, as the check on
  // the request at the end shows.
  const kept = join(journey.installation.folder, '引物 表.txt')
  const removed = join(journey.installation.folder, '旧版.txt')
  for (const path of [kept, removed]) await writeFile(path, 'ATGC')
  await startTask(journey, folder, '打开一个文件给我看')
  await page.locator('[data-previewed-path="weights.csv"]').waitFor()
  await untilTurnsEnded(journey, 1)

  await input.click()
  await pastePicture(page, await aPicture())
  await page.locator('.vrd-composer-image').waitFor()
  await dropFiles(input, [kept, removed])
  await journey.control('button', '移除附件 旧版.txt').click()
  // The message may only be sent once the chip is gone, or the request could still carry the
  // removed file.
  await journey.control('button', '移除附件 旧版.txt').waitFor({ state: 'detached' })
  await journey.picture('attachments')
  await sendMessage(journey, '看看这些')
  await untilTurnsEnded(journey, 2)

  // The last request is the one for the second turn. It is searched as text, so the checks hold
  // wherever in the body the picture and the file names stand.
  const asked = JSON.stringify(services.requests('POST /api/model/v1/responses').at(-1)?.json())
  expect(asked).toContain('input_image')
  expect(asked).toContain('引物 表.txt')
  expect(asked).not.toContain('旧版.txt')
})

test('with the keyboard alone: a task, a queue that is reordered and edited, a stop, and the session’s own menu', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  const { keyboard } = page
  const use = (name: string | RegExp) => pressByKeyboard(journey.control('button', name))
  const input = journey.control('textbox', '会话输入')
  // Reads the queue afresh at each call, top to bottom, which lets expect.poll wait for an order.
  const queued = () => journey.control('region', '待发送队列').locator('.vrd-queue-text > span').allInnerTexts()
  async function choose(menu: ReturnType<typeof journey.control>, item: string) {
    await pressByKeyboard(menu)
    await pressByKeyboard(journey.control('menuitem', item))
  }

  // The first turn says a few words and then falls silent, so it never ends by itself. That keeps
  // the agent busy, and the messages sent below have to queue. It must be set before the task is
  // sent.
  services.model.next([steps.say('正在比较'), steps.silence()])
  await tabTo(journey.control('textbox', '描述你的科研任务'))
  await typeChinese(page, 'bijiao', '比较')
  await journey.chooseFolder(folder, () => use('发送任务'))
  await page.getByText('正在比较').waitFor()

  for (const [spelling, text] of [
    ['yi', '一'],
    ['er', '二'],
    ['san', '三'],
  ] as const) {
    await tabTo(input)
    await typeChinese(page, spelling, text)
    await keyboard.press('Enter')
    // An emptied input shows that the message was taken. Typing the next one earlier could run two
    // messages together.
    await expect.poll(() => input.inputValue(), { timeout: 15_000 }).toBe('')
  }
  const itemMenus = journey.control('button', '待发送消息操作')
  // The third of 一, 二, 三 moves up one place, which gives 一, 三, 二.
  await choose(itemMenus.nth(2), '上移')
  await expect.poll(queued, { timeout: 15_000 }).toEqual(['一', '三', '二'])
  await choose(itemMenus.first(), '返回输入框编辑')
  // Matches only when the input itself has the focus, as the keys that follow go to whatever is
  // focused.
  await input.and(page.locator(':focus')).waitFor()
  await keyboard.press('End')
  await typeChinese(page, 'hao', '号')
  await keyboard.press('Enter')
  // The edited message goes back to the first place, not to the end of the queue.
  await expect.poll(queued, { timeout: 15_000 }).toEqual(['一号', '三', '二'])
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('queue')

  await use('停止执行')
  await page.getByText('队列自动发送已暂停').waitFor()
  await choose(itemMenus.first(), '继续发送队列')
  // Four turns: the stopped one and the three from the queue.
  await untilTurnsEnded(journey, 4)
  expect(await page.locator('.vrd-turn').allInnerTexts()).toEqual(
    ['比较', '一号', '三', '二'].map(text => expect.stringContaining(text)),
  )

  await use('展开「小鼠体重」的会话')
  await choose(journey.control('button', '管理会话 比较'), '重命名')
  await journey.control('textbox', '会话名称').and(page.locator(':focus')).waitFor()
  await keyboard.press('Control+a')
  await typeChinese(page, 'tizhong', '体重')
  await keyboard.press('Enter')
  // A locator is looked up at each use, so this one serves for the session in the list, in the
  // recycle bin and after it is restored.
  const sessionMenu = journey.control('button', '管理会话 体重')
  await sessionMenu.waitFor()
  await use('搜索项目与会话')
  await typeChinese(page, 'tizhong', '体重')
  // The pattern is tied to the start of the name, so the button 管理会话 体重 can't match.
  await pressByKeyboard(journey.control('button', /^体重 · /), 'ContextMenu')
  await pressByKeyboard(journey.control('menuitem', '固定到折叠栏'))
  await choose(sessionMenu, '归档会话')
  await sessionMenu.waitFor({ state: 'detached' })
  await use('回收站')
  await choose(sessionMenu, '恢复会话')
  await use('返回项目')
  await choose(sessionMenu, '复制会话')
  await journey.control('button', '复制自：体重').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('one’s own model answers, takes no picture, and after a refused key the message is still there', async () => {
  // The replies are used in order: the first message gets the streamed answer, the second the 401.
  const endpoint = await startModelEndpoint(
    streaming(chunk({ content: '给药组更重。' }, 'stop'), '[DONE]'),
    refusing(401),
  )
  const url = new URL('/v1/chat/completions', endpoint.origin)
  const model = new UpstreamModel({ form: 'chat-completions', url, key: 'key', name: 'own-model' })
  const { journey, folder } = await aScientist({ model })
  const { page } = journey
  await startTask(journey, folder, '比较两组')
  await page.getByText('给药组更重。').waitFor()
  await untilTurnsEnded(journey, 1)

  await sendMessage(journey, '重多少？')
  await page.getByRole('alert').waitFor()
  await journey.picture('wrong-key')
  // Looked for inside a turn, so that text left in the input wouldn't count.
  await page.locator('.vrd-turn').getByText('重多少？').waitFor()

  await journey.control('textbox', '会话输入').click()
  await pastePicture(page, await aPicture())
  await page.locator('.vrd-composer-image').waitFor()
  await sendMessage(journey, '看这张图')
  // The sentence may stand in more than one place, and a locator that matches several elements
  // fails without first().
  await page.getByText('所选模型不支持图片输入，请选择支持图片的模型。').first().waitFor()
  await journey.picture('no-pictures')
})
