/*
 * Drives the workspace page against faked desktop answers and checks what its browser panel asks
 * for. Both tests start from session s1, whose only message is a link. They push browser states as
 * events, act on the page, and read the recorded requests by kind. Most checks poll, because
 * requests follow an event or a click with a delay.
 */
import { expect, test } from 'vitest'
import type { BrowserTaskState, SiteChallenge } from '../../../common/browser/index.ts'
import { aConversation, anItem } from '../../../common/conversation/conversation.fixture.ts'
import { aTaskState } from '../../browser/task-state.fixture.ts'
import { button, workspacePages } from './workspace-page.fixture.ts'

const aWorkspace = workspacePages()

async function aWorkspaceWithLink() {
  const items = [anItem({ type: 'agentMessage', text: '[论文](https://example.org/paper)' })]
  const { fake, manager, page } = await aWorkspace({ state: aConversation({ items }) })
  let state = aTaskState({ taskId: 's1' })
  fake.answer('vrd:research-browser', () => state).answer('vrd:open-external-link', () => null)
  const sent = (kind: string) => fake.asked('vrd:research-browser').filter(request => request.kind === kind)
  // Each change builds on the one before, so a challenge stays until a later call sets it to
  // undefined. The same state also answers later requests, which therefore agree with the event.
  function change(fields: Partial<BrowserTaskState>) {
    state = { ...state, ...fields }
    fake.push('vrd:research-browser-event', { kind: 'state', state })
  }
  return { fake, manager, page, sent, change, presented: () => sent('present').at(-1) }
}

test("a link opens in the task's browser, whose page gives way to dialogs and other tabs; the agent may point at it", async () => {
  const { fake, manager, page, sent, presented } = await aWorkspaceWithLink()
  // With Control held, the link goes to the external browser; the plain click creates a tab in the
  // task's own. One request of each kind proves that neither click did both.
  await page.getByRole('link', { name: '论文' }).click({ modifiers: ['Control'] })
  await page.getByRole('link', { name: '论文' }).click()
  await expect.poll(() => sent('create')).toMatchObject([{ taskId: 's1', url: 'https://example.org/paper' }])
  expect(fake.asked('vrd:open-external-link')).toHaveLength(1)
  const bounds = await page.locator('.vrd-research-surface').boundingBox()
  await expect.poll(presented).toMatchObject({ visible: true, obscured: false, bounds })

  fake.push('vrd:workspace-show', { requestId: 'r', taskId: 's1', view: 'web', expiresAt: Date.now() + 15_000 })
  await expect.poll(() => fake.asked('vrd:workspace-show-reply')).toMatchObject([{ view_visible: true }])
  expect(fake.asked('vrd:workspace-show-reply')[0]?.error).toBeUndefined()

  // The shortcut opens a panel of the page, which the web page would cover unless it were reported
  // as obscured.
  fake.push('vrd:research-browser-event', { kind: 'shortcut', taskId: 's1', command: 'data' })
  await expect.poll(presented).toMatchObject({ obscured: true })
  await button(page, '关闭面板').click()
  await expect.poll(presented).toMatchObject({ obscured: false })

  // Goes to another session and back. The exact list of creations below also proves that the
  // return didn't open the link again.
  for (const sessionId of ['s2', 's1']) {
    manager.selected = sessionId
    manager.announce()
    await expect.poll(() => sent('state').at(-1)?.taskId).toBe(sessionId)
  }
  await button(page, '新建网页标签').click()
  // The button's request carries no url, hence the false.
  expect(sent('create').map(request => 'url' in request && request.url)).toEqual(['https://example.org/paper', false])

  // Clicking the open tab closes it. From then on Control+w must not reach the hidden browser's
  // tabs.
  await button(page, '网页').click()
  await expect.poll(presented).toMatchObject({ visible: false })
  await page.keyboard.press('Control+w')
  expect(sent('close')).toEqual([])
})

test('each kind of question sends its own fields, and an address in the making outlasts a page that moves on', async () => {
  const { page, sent, change } = await aWorkspaceWithLink()
  // The fields come last, so they can replace the login kind.
  const ask = (id: string, fields: Partial<SiteChallenge>) =>
    change({ challenge: { id, tabId: 'tab', kind: 'login', origin: 'https://a.org', message: id, ...fields } })
  await button(page, '网页').click()
  await page.getByRole('tab', { name: '甲' }).waitFor()

  ask('login', {})
  await page.getByLabel('用户名').fill('anna')
  await page.getByLabel('密码').fill('secret')
  await page.keyboard.press('Enter')
  // Without a certificate to choose, the question can't be confirmed, so no answer with the id
  // "none" appears below.
  ask('none', { kind: 'certificate', options: [] })
  await page.getByLabel('证书').waitFor()
  expect(await button(page, '确定').isDisabled()).toBe(true)
  ask('two', { kind: 'certificate', options: ['甲 · 乙', '丙 · 丁'] })
  await page.getByLabel('证书').selectOption('丙 · 丁')
  await button(page, '确定').click()
  // Choice 1 is the second option, counted from zero. The empty password shows that "secret" from
  // the login question wasn't carried over.
  await expect
    .poll(() => sent('answer'))
    .toMatchObject([
      { challengeId: 'login', accepted: true, username: 'anna', password: 'secret' },
      { challengeId: 'two', accepted: true, password: '', choice: 1 },
    ])

  await page.getByLabel('网页地址').fill('b.org')
  // The tab moves on while the address is half typed. The label awaited next proves that the new
  // state has been drawn before the field loses focus.
  change({ challenge: undefined, tabs: aTaskState().tabs.map(tab => ({ ...tab, url: 'http://c.org/' })) })
  await page.getByText('不安全').waitFor()
  // As when the user turns to another program, to copy the rest.
  await page.getByLabel('网页地址').dispatchEvent('focusout')
  await button(page, '打开网址').click()
  await expect.poll(() => sent('navigate')).toMatchObject([{ tabId: 'tab', url: 'https://b.org/' }])
})
