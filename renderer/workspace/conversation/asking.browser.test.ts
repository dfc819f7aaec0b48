/*
 * Drives the whole workspace page in a browser to see how approvals and questions are shown,
 * answered and submitted. A test describes a conversation with fixtures, acts with real keys and
 * mouse events, and then compares the requests that the fake manager has recorded. Failures and
 * delays are armed on that manager before the action they are meant for. Most checks on requests
 * poll, because a request may arrive a little after the input that causes it.
 */
import { expect, test } from 'vitest'
import {
  aConversation,
  anApproval,
  anItem,
  aUserMessage,
  interactionsWith,
} from '../../../common/conversation/conversation.fixture.ts'
import { emptyInteractions } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import type { WorkbenchRequest } from '../../../common/workbench/index.ts'
import { button, workspacePages } from '../page/workspace-page.fixture.ts'
import { aLongConversation } from './long-conversation.fixture.ts'

const aWorkspace = workspacePages()
/**
 * Keeps the order of sending, so `at(-1)` on the result is the latest request of that kind.
 */
const ofKind = (requests: WorkbenchRequest[], wanted: string) => requests.filter(({ kind }) => kind === wanted)

// U+202E turns the direction of the text behind it, so `txt.sl` would be read as `ls.txt`. The
// card has to draw an underscore in its place and leave the other characters as they are.
test('an approval shows a command in the order in which it will run', async () => {
  const approvals = [anApproval({ content: { command: 'cat \u202Etxt.sl' } })]
  const { page } = await aWorkspace({ state: aConversation({ status: 'running', turnId: 't1', approvals }) })
  await page.getByText('cat _txt.sl', { exact: true }).waitFor()
})

test('a refused decision can be made again, and a double click sends it once', async () => {
  const state = aConversation({ status: 'running', turnId: 't1', items: [aUserMessage()], approvals: [anApproval()] })
  const { manager, page } = await aWorkspace({ state })
  // Arms a failure for the refusal below. The alert must show its text, and the card must stay
  // usable for a second decision.
  manager.fail('approve', new DesktopError('INVALID_INPUT', '审批已失效。'))
  await button(page, '拒绝').click()
  await page.getByRole('alert').getByText('审批已失效。').waitFor()

  // Holds back the reply to the approval, so the second half of the double click falls while the
  // first is still being sent.
  const arrive = manager.delay('approve')
  await button(page, '允许本次').dblclick()
  await page.getByText('正在提交…').waitFor()
  arrive()
  // The refused decision is in the list too. An approval sent twice would make three entries, and
  // the match fails on a different length.
  expect(ofKind(manager.requests, 'approve')).toMatchObject([
    { input: { id: 1, decision: 'decline' } },
    { input: { id: 1, decision: 'accept' } },
  ])
})

test('questions are answered by keys, and what was typed stays when sending fails', async () => {
  const questions = [{ title: '几个重复？', options: ['1', '3'] }, { title: '还有什么要求？' }]
  const state = aConversation({ items: [aUserMessage(), anItem({ delivery: 'async', questions })] })
  const { manager, page } = await aWorkspace({ state })
  const field = page.getByRole('textbox', { name: /自定义答复$/ })
  // The accessible name ends the same way for both questions, so this one locator serves for
  // whichever field is shown.
  await field.pressSequentially('12')

  // Playwright's keyboard has no input method, so the composition is played through the DevTools
  // protocol. Key code 229 marks an Enter that the input method handles itself: it must neither
  // submit nor move on, and `12` plus the composed character gives `12个`.
  const input = await page.context().newCDPSession(page)
  await input.send('Input.imeSetComposition', { text: 'ge', selectionStart: 2, selectionEnd: 2 })
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await input.send('Input.insertText', { text: '个' })
  expect(await field.inputValue()).toBe('12个')

  // After these two Enters the typing goes to the second question. Neither may submit, since the
  // last check of the test finds a single submit.
  await field.press('Enter')
  await page.getByText('1 / 2 已填写').waitFor()
  await field.press('Enter')
  await field.pressSequentially('ac')
  // The caret goes between `a` and `c`, Control+Enter breaks the line there, and `b` lands behind
  // the break: `ac` becomes `a\nbc`.
  await field.press('ArrowLeft')
  await field.press('Control+Enter')
  await page.keyboard.type('b')
  const answers = ['12个', 'a\nbc']
  // The draft carries the answers to both questions, in the order of the questions.
  await expect.poll(() => ofKind(manager.requests, 'asyncAnswer').at(-1)).toMatchObject({ operation: 'draft', answers })

  // Armed only now, so that the drafts before it succeed and the submit is what fails.
  manager.fail('asyncAnswer', new DesktopError('INVALID_INPUT', '答复格式无效。'))
  await field.press('Enter')
  await page.getByRole('alert').getByText('答复格式无效。').waitFor()
  expect(await field.inputValue()).toBe('a\nbc')
  expect(manager.requests.filter(request => 'operation' in request && request.operation === 'submit')).toMatchObject([
    { answers },
  ])
})

test('a click on a button that a notice has just covered still reaches it', async () => {
  const ask = anItem({ delivery: 'async', questions: [{ title: '哪个物种？', options: ['小鼠'] }] })
  // Twenty turns stand before the question, which puts it at the end of a long list.
  const { fake, manager, page } = await aWorkspace({
    state: aConversation({ items: [...aLongConversation(20, 3).items, ask] }),
  })
  const submit = button(page, '提交答复')
  await submit.waitFor()
  // Holds the animation of the notice at one point, so the result doesn't depend on how far it has
  // run when the click lands.
  await page.addStyleTag({ content: '.vrd-toast { animation-play-state: paused }' })
  const conversation = { kind: 'group', id: 'g' } as const
  fake.push('vrd:desktop-notice', { revision: 1, conversation, messageId: 'm', title: '新消息' })
  await page.getByText('点击查看').waitFor()
  // A locator's own click would wait until nothing covers the button. The mouse is sent to its
  // centre instead, where the notice may lie on top.
  const { x = 0, y = 0, width = 0, height = 0 } = (await submit.boundingBox()) ?? {}
  await page.mouse.click(x + width / 2, y + height / 2)
  // Matches the whole list, so the submit is the only request of this kind and no draft goes
  // before it.
  await expect.poll(() => ofKind(manager.requests, 'asyncAnswer')).toMatchObject([{ operation: 'submit' }])
})

test('a click that ends a countdown also submits, however narrow the window', async () => {
  // The deadline is a minute ahead, so it's the press that ends the countdown and not the clock.
  const record = aHitlRecord({ status: 'waiting_timed', mode: 'timed', deadline: Date.now() + 60_000 })
  const interactions = interactionsWith(record)
  const items = [aUserMessage(), anItem({ id: record.key, type: 'hitl' })]
  const state = aConversation({ status: 'running', turnId: 't1', items, interactions })
  const { manager, page } = await aWorkspace({ state })
  // In a narrow window a change of the countdown's text could wrap its line differently and shift
  // the button.
  await page.setViewportSize({ width: 640, height: 650 })
  await page.getByText(/秒后采用全部推荐选项/).waitFor()
  await button(page, '提交答复').hover()
  // A browser makes a click of a press and a release on the same element. The press already swaps
  // the countdown for another text, and the test waits for that before releasing, so a button that
  // moved meanwhile would miss its click.
  await page.mouse.down()
  await page.getByText('等待你的答复').waitFor()
  await page.mouse.up()
  await expect.poll(() => ofKind(manager.requests, 'hitl').at(-1)).toMatchObject({ action: { operation: 'submit' } })
})

// The option `跳过` stands for the answer until something is typed. Typing `s3` must give `s3` and
// not `跳过s3`, which nobody could notice in a field that hides its text.
test('a secret is typed into an empty field, not behind the hidden text of the chosen option', async () => {
  const questions = [{ title: '密钥？', options: ['跳过'], secret: true }]
  const state = aConversation({ items: [aUserMessage(), anItem({ delivery: 'async', questions })] })
  const { manager, page } = await aWorkspace({ state })
  await page.getByLabel('密钥？ - 自定义答复').click()
  await page.keyboard.type('s3')
  await expect.poll(() => ofKind(manager.requests, 'asyncAnswer').at(-1)).toMatchObject({ answers: ['s3'] })
})

test('an answer that a search finds is shown at its question, since its own message is not drawn', async () => {
  const questions = [{ title: '哪个物种？' }]
  const ask = anItem({ id: 't1:ask', delivery: 'async', questions })
  const reply = aUserMessage({ id: 't2:reply', text: '哪个物种？：小鼠', clientId: 'sent' })
  const interactions = emptyInteractions()
  // The client id `sent` is also on the reply, which ties that message to the question it answers.
  interactions.answers[ask.id] = { status: 'answered', answers: ['小鼠'], clientUserMessageId: 'sent' }
  // Twenty turns follow the question, so it lies far above the end of the list.
  const items = [aUserMessage(), ask, reply, ...aLongConversation(20, 3).items]
  const { fake, page } = await aWorkspace({ state: aConversation({ items, interactions }) })
  // In `哪个物种？：小鼠` the question and the colon take places 0 to 5, so the two characters that were
  // searched for start at 6.
  const match = { id: reply.id, author: '用户', snippet: reply.text, start: 6, length: 2 } as const
  fake.answer('vrd:conversation-search', () => ({ matches: [match], nextCursor: null, scanned: 1 }))

  await button(page, '搜索当前会话').click()
  await page.getByLabel('搜索当前会话内容').fill('小鼠')
  await page.getByRole('button', { name: /小鼠/ }).click()
  // An element that is scrolled away above the window has a negative top, so this turns true once
  // the list has gone back to the question.
  const isOnScreen = () => page.getByText('哪个物种？').evaluate(it => it.getBoundingClientRect().top > 0)
  await expect.poll(isOnScreen).toBe(true)
})
