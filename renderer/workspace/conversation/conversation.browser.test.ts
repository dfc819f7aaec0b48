/*
 * Follows a user through the conversation page in a browser: sending, queueing, dragging text,
 * working by keys and choosing sub-agents. The tests change the fields of the fake manager and
 * call `announce`, which brings the new view to the page as a running task would. They then check
 * what is drawn, where the focus is and which requests were sent. A helper opens a task with two
 * sub-agents for the tests that need its panel.
 */
import { expect, test } from 'vitest'
import {
  aConversation,
  anAgentNode,
  anAgentTree,
  anApproval,
  anItem,
  aUserMessage,
} from '../../../common/conversation/conversation.fixture.ts'
import { newComposerQueue, type WorkbenchView } from '../../../common/workbench/index.ts'
import { aQueueItem } from '../../../common/workbench/workbench.fixture.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { button, workspacePages } from '../page/workspace-page.fixture.ts'

const aWorkspace = workspacePages()

test('a message is typed and sent, its answer grows, and the next draft outlasts that', async () => {
  const { manager, page } = await aWorkspace()
  const input = page.locator('#vrd-task-conversation .vrd-agent-composer textarea')
  await page.getByText('描述希望在当前项目完成的任务。').waitFor()
  await input.fill('分析这份数据')
  await input.press('Enter')
  // The box empties when the message is sent, and only then is the list of sent messages complete
  // enough to compare.
  await expect.poll(() => input.inputValue()).toBe('')
  expect(manager.sent).toEqual(['分析这份数据'])
  await input.fill('以及对照组')
  await button(page, '发送消息').click()
  // The click put the focus on the button, and it has to return to the box for the next message.
  await input.and(page.locator(':focus')).waitFor()

  // Typed before the answer begins, so the growing and the finished answer both redraw the page
  // around an unsent draft.
  await input.fill('再画一张图')
  const answer = anItem({ text: '正在读取', status: 'inProgress' })
  manager.fields.state = aConversation({ status: 'running', turnId: 't1', items: [aUserMessage(), answer] })
  manager.announce()
  await page.getByText('正在读取').waitFor()
  // An answer that is still being written offers no copy button; the finished one below does.
  expect(await button(page, '复制回答').count()).toBe(0)

  manager.fields.state = aConversation({ status: 'completed', items: [aUserMessage(), anItem()] })
  manager.announce()
  await button(page, '复制回答').waitFor()
  // The draft must reach the manager as well as stay in the box.
  await expect.poll(() => manager.drafts.s1).toBe('再画一张图')
  expect(await input.inputValue()).toBe('再画一张图')
  expect(await accessibilityProblems(page)).toEqual([])
})

test('a double click that puts a message into the queue doesn’t stop the task', async () => {
  const { manager, page } = await aWorkspace({ state: aConversation({ status: 'running', turnId: 't1' }) })
  await page.locator('#vrd-task-conversation .vrd-agent-composer textarea').fill('再画一张图')
  // The point is measured once, because after the first click the stop button stands where the
  // queue button was.
  const queue = await button(page, '加入队列').boundingBox()
  const x = (queue?.x ?? 0) + 9
  const y = (queue?.y ?? 0) + 9
  await page.mouse.click(x, y)
  await button(page, '停止执行').waitFor()
  // Plays the second half of a double click, with a count of 2, on the stop button that has just
  // appeared. It must be ignored, while the separate click after it, with a count of 1, gives the
  // one stop that is expected.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await page.mouse.click(x, y)
  await expect.poll(() => manager.requests.filter(({ kind }) => kind === 'stop').length).toBe(1)
})

test('words that are dragged move within the message box', async () => {
  const { page } = await aWorkspace()
  const input = page.locator('#vrd-task-conversation .vrd-agent-composer textarea')
  await input.fill('分析 这份数据')
  // Selects the first two characters. Dropped behind the end, they leave the space at the front,
  // so `分析 这份数据` becomes ` 这份数据分析`.
  await input.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(0, 2))
  await input.dragTo(input, { sourcePosition: { x: 20, y: 14 }, targetPosition: { x: 250, y: 14 } })
  await expect.poll(() => input.inputValue()).toBe(' 这份数据分析')
})

/** A task with two sub-agents. */
async function aFamily() {
  // The thread id is the same as the name, so the requests can be compared with the names that
  // were clicked.
  const nodes = ['清点', '查找'].map(name => anAgentNode({ threadId: name, displayName: name }))
  // The timeline needs an item for the start of each agent, since `choose` clicks the button drawn
  // for it.
  const starts = nodes.map(({ threadId: agentThreadId, agentPath }) =>
    anItem({
      id: `t1:${agentThreadId}`,
      type: 'subAgentActivity',
      subAgentActivity: { kind: 'started', agentThreadId, agentPath },
    }),
  )
  const shown = await aWorkspace({
    state: aConversation({ status: 'completed', items: [aUserMessage(), ...starts] }),
    agentTree: anAgentTree({ nodes }),
  })
  const panel = shown.page.getByRole('region', { name: '子智能体', exact: true })
  return { ...shown, panel, choose: (name: string) => button(shown.page, `启动了 ${name} 子智能体`).click() }
}

test('whoever answers, removes or closes something by keys goes on typing in the message box', async () => {
  const { manager, page, choose } = await aFamily()
  const input = page.locator('#vrd-task-conversation .vrd-agent-composer textarea')
  // Kept to be put back at the end, as the state in which nothing is left to answer.
  const answered = manager.fields.state
  // Presses Enter on a button, then supplies the result of that action itself and announces it.
  // The button has to vanish before the focus is checked, because it's the loss of the focused
  // element that would leave the keys without a target.
  async function expectTyping(name: string, outcome: Partial<WorkbenchView> = {}) {
    await button(page, name).press('Enter')
    Object.assign(manager.fields, outcome)
    manager.announce()
    await button(page, name).waitFor({ state: 'hidden' })
    await input.and(page.locator(':focus')).waitFor()
  }

  await choose('清点')
  await expectTyping('关闭子智能体面板')

  // The queued message and the approval are shown together, so removing the one is tested while
  // the other still waits.
  const composer = { ...newComposerQueue(), items: [aQueueItem()] }
  manager.fields.state = aConversation({ status: 'running', turnId: 't1', approvals: [anApproval()] })
  manager.fields.composer = composer
  manager.announce()
  await expectTyping('删除待发送消息', { composer: newComposerQueue() })
  // Another request takes the place of the one just allowed. Even so the focus goes to the message
  // box and not into the new question.
  const questions = [{ id: 'q', question: '几个重复？' }]
  const asking = [anApproval({ id: 2, questions, decisions: ['answer'] })]
  await expectTyping('允许本次', { state: aConversation({ status: 'running', turnId: 't1', approvals: asking }) })
  await page.getByRole('textbox', { name: /自定义答复$/ }).fill('3')
  await expectTyping('提交答复', { state: answered })
})

test('a sub-agent can be chosen while the last choice is still on its way, and each is sent once', async () => {
  const { fake, manager, page, panel, choose } = await aFamily()
  // One delay for each choice, so both requests are on their way before either is answered.
  const arrivals = [manager.delay('agentView'), manager.delay('agentView')]
  await choose('清点')
  await choose('查找')
  for (const arrive of arrivals) arrive()
  // The last choice wins, although the reply to the first arrives too.
  await panel.getByRole('heading', { name: '查找' }).waitFor()

  await button(page, '返回子智能体列表').click()
  await panel.getByText('2 个子任务已完成').waitFor()
  // The third tells that the panel has come into view.
  expect(fake.askedKind('vrd:workbench', 'agentView').map(({ threadId }) => threadId)).toEqual([
    '清点',
    '查找',
    '查找',
    null,
  ])
})
