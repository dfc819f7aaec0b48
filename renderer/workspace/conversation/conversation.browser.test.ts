import { expect, test } from 'vitest'
import { aConversation, anItem, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { button, workspacePages } from '../page/workspace-page.fixture.ts'

const aWorkspace = workspacePages()

test('a message is typed and sent, its answer grows, and the next draft outlasts that', async () => {
  const { manager, page } = await aWorkspace()
  const input = page.locator('#vrd-task-conversation .vrd-agent-composer textarea')
  await page.getByText('描述希望在当前项目完成的任务。').waitFor()
  await input.fill('分析这份数据')
  await input.press('Enter')
  await expect.poll(() => input.inputValue()).toBe('')
  expect(manager.sent).toEqual(['分析这份数据'])

  await input.fill('再画一张图')
  const answer = anItem({ text: '正在读取', status: 'inProgress' })
  manager.fields.state = aConversation({ status: 'running', turnId: 't1', items: [aUserMessage(), answer] })
  manager.announce()
  await page.getByText('正在读取').waitFor()
  expect(await button(page, '复制回答').count()).toBe(0)

  manager.fields.state = aConversation({ status: 'completed', items: [aUserMessage(), anItem()] })
  manager.announce()
  await button(page, '复制回答').waitFor()
  await expect.poll(() => manager.drafts.s1).toBe('再画一张图')
  expect(await input.inputValue()).toBe('再画一张图')
  expect(await accessibilityProblems(page)).toEqual([])
})
