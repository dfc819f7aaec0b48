/*
 * Runs tasks from the first message to the finished turn, against a model service whose answers a
 * test can script. startTask opens a conversation and sendMessage continues it, while
 * untilTurnsEnded takes the number of turns ended so far, so a second message waits for 2. Where a
 * test scripts its own steps, it queues them before starting the task, because the request must
 * find them there.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { workflowTemplates } from '../../renderer/workspace/home/starting-points.ts'
import { suggestedTask } from '../../services/model/scripts/default-script.ts'
import { narrowWindow } from '../support/journeys/journey.ts'
import { aScientist, openSession, sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, tabTo } from '../support/person.ts'
import { steps } from '../support/services.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

test('a table becomes a report, and after a restart the conversation goes on as it was left', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, suggestedTask)
  await untilTurnsEnded(journey, 1)
  await journey.control('region', '交付文件').getByRole('button', { name: 'figure.svg' }).waitFor()
  expect(await journey.control('region', '本轮文件修改').innerText()).toMatch(/report\.md\s+\+\d+/)
  expect(await readFile(join(folder, '演示结果/report.md'), 'utf8')).toContain('| weight | 4 | 25.75 |')
  expect(await accessibilityProblems(journey.page)).toEqual([])
  await journey.picture('report')

  await journey.control('navigation', '用户消息导航').getByRole('button').click()
  await journey.page.locator('.vrd-process-group > summary').first().click()
  await journey.control('region', '工具调用记录').waitFor()
  await journey.picture('steps')

  // The restart drops what the window held in memory, so the tool calls awaited next must come
  // from stored history.
  await journey.restart()
  await openSession(journey, suggestedTask)
  await journey.control('region', '工具调用记录').waitFor()
  await journey.picture('restarted')
  await sendMessage(journey, '这个文件夹里有什么？')
  await untilTurnsEnded(journey, 2)
  expect(await journey.page.locator('.vrd-turn').last().innerText()).toContain('weights.csv')
  await journey.picture('follow-up')
})

test('an approval is refused, one is granted, and a question is answered with the keyboard', async () => {
  const { journey, folder } = await aScientist()
  const { page } = journey
  await startTask(journey, folder, '运行一条需要我批准的命令')
  await journey.control('button', '拒绝').waitFor()
  await journey.picture('approval')
  await journey.control('button', '拒绝').click()
  await untilTurnsEnded(journey, 1)
  // Turn 1 has ended, so a count of 0 is final; checked earlier, it would pass merely because
  // nothing had run yet.
  expect(await page.getByText('命令已运行').count()).toBe(0)

  await sendMessage(journey, '运行一条需要我批准的命令')
  // The double click sends a second press right after the one that grants, and the turn must still
  // end as number 2.
  await journey.control('button', '允许本次').dblclick()
  await page.getByText('这台电脑的系统是 Linux').waitFor()
  await untilTurnsEnded(journey, 2)

  await sendMessage(journey, '问我一个问题')
  const freeAnswer = journey.control('textbox', /自定义答复$/)
  await freeAnswer.waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('question')
  await tabTo(freeAnswer, 'Shift+Tab')
  await page.keyboard.type('TPM 再取对数')
  await page.keyboard.press('Enter')
  await page.getByText('收到的答复是“TPM 再取对数”').waitFor()
  await page.getByText('已答复 · 1 个问题').waitFor()
  await page.locator('.vrd-agent-composer textarea:focus').waitFor()
})

test('a sub-agent’s conversation is opened from the timeline, and left', async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, '让两个子智能体分头查看项目')
  await untilTurnsEnded(journey, 1)
  const agent = journey.control('button', '启动了 查找表格 子智能体')
  await agent.click()
  const panel = journey.control('region', '子智能体')
  await panel.getByRole('article').getByText('找到表格：weights.csv').waitFor()
  await journey.picture('sub-agent')

  await journey.control('button', '返回子智能体列表').click()
  await panel.getByText('2 个子任务已完成').waitFor()
  await journey.picture('sub-agents')
  await journey.control('button', '关闭子智能体面板').click()
  await panel.waitFor({ state: 'hidden' })

  // In the narrow window the main conversation is reached by a tab. Clicking the same agent again
  // from there must bring its panel back.
  await journey.page.setViewportSize(narrowWindow)
  await agent.click()
  await panel.waitFor()
  await journey.control('tab', '主对话').click()
  await agent.click()
  await panel.waitFor()
})

test('reasoning is shown when asked for, and a selection outlasts the growing of its answer', async () => {
  const { journey, folder } = await aScientist()
  const { page } = journey
  await chooseFromAccountMenu(page, '偏好设置')
  await journey.control('switch', '显示思考过程').click()
  await page.getByRole('switch', { name: '显示思考过程', checked: true }).waitFor()
  await journey.control('button', '新建任务').click()
  // The promise holds the answer open after its second step, which leaves time to select text
  // before 40 more paragraphs arrive. Resolved any earlier, nothing would grow around the
  // selection.
  const rest = deferred()
  journey.services.model.next([
    steps.think('先看每组有几只。'),
    steps.say('22 克是对照组的平均。'),
    steps.silence(rest.promise),
    steps.say(`${'给药组更重。\n\n'.repeat(40)}完。`),
  ])
  await startTask(journey, folder, '比较两组')
  // The offset of 4 by 8 pixels lands on the first characters, so the double click picks the word
  // 22 out of the sentence.
  await page.getByText('22 克').dblclick({ position: { x: 4, y: 8 } })
  await journey.picture('reasoning')
  expect(await page.locator('.vrd-turn').textContent()).toContain('先看每组有几只。')
  rest.resolve()
  await untilTurnsEnded(journey, 1)
  // The turn has ended and the selection is still 22, so the later text didn't disturb the
  // selected nodes. The click that follows moves the selection away, and only then is the closing
  // 完。 awaited.
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('22')
  // The answer holds still for as long as something in it is selected.
  await page.getByText('已显示全部记录').click()
  await page.getByText('完。').waitFor()
})

test('each template fills the composer and reaches the model with its file', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  for (const [index, { title, prompt }] of workflowTemplates.entries()) {
    // The index ties each file to its template: 材料-1.txt in a request can't stem from the upload
    // made for template 0.
    const material = join(journey.installation.folder, `材料-${index}.txt`)
    await writeFile(material, 'ATGC')
    await journey.control('button', '新建任务').click()
    await journey.control('button', new RegExp(`${title}$`)).click()
    await journey.control('button', '使用模板').click()
    await journey.chooseFiles([material], () => journey.control('button', '添加附件').click())
    const send = () => journey.control('button', '发送任务').click()
    // Only the first send goes through the folder chooser; the later tasks must be sent without
    // being asked for a folder.
    await (index === 0 ? journey.chooseFolder(folder, send) : send())
    await page.locator('.vrd-turn', { hasText: prompt }).getByText('演示模型').waitFor()
    // Takes the newest request, which has arrived by now because this template's turn already
    // shows 演示模型. The prompt is sought in JSON text, where double quotes and line breaks are
    // escaped, so it matches only if it contains neither.
    const asked = JSON.stringify(services.requests('POST /api/model/v1/responses').at(-1)?.json())
    expect(asked.includes(prompt)).toBe(true)
    expect(asked.includes(`材料-${index}.txt`)).toBe(true)
  }
  expect(await page.getByRole('alert').count()).toBe(0)
})
