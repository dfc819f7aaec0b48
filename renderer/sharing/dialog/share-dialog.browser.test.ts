/*
 * Drives the share dialog through a workspace page in the browser, with the desktop bridge and the
 * service's answers faked. One journey covers a failed load and its retry, the choice of content
 * and recipient, a share that fails to enqueue, its resumption from the records, and the closing.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { aLongConversation } from '../../workspace/conversation/long-conversation.fixture.ts'
import { button, workspacePages } from '../../workspace/page/workspace-page.fixture.ts'
import { aCandidate, aJob, aSource } from '../sharing.fixture.ts'

const openWorkspace = workspacePages()

test('a failed load is retried, the last of many friends is reached, and an unconfirmed share leads to the records', async () => {
  const { fake, manager, page } = await openWorkspace()
  // Names run from 同事 100 to 同事 399, so the last friend, `f299`, is the 同事 399 picked below.
  const friends = Array.from({ length: 300 }, (_, index) => ({
    friendship_id: `f${index}`,
    display_name: `同事 ${index + 100}`,
  }))
  // The fakes read this variable when they are asked, so once the resume has replaced the job, the
  // next listing shows it as sent.
  let job = aJob('对话', { id: 'f299', status: 'unknown', error: '连接已断开。' }, { status: 'paused' })
  fake.answerKinds('vrd:share', {
    source: () => ({ source: aSource([aCandidate(0)]) }),
    jobs: () => ({ jobs: [job] }),
    enqueue: () => Promise.reject(new DesktopError('DISK_FULL', '磁盘已满。')),
    'enqueue-resume': () => {
      job = aJob('对话', { id: 'f299' })
      return { job }
    },
  })
  const sharing_capabilities = {
    schema_version: 'vrd.sharing-capabilities/v1',
    publication: true,
    agent_text_snapshot: true,
  }
  fake.service['/bootstrap'] = { principal: { id: 'me' }, friends: [], sharing_capabilities }
  // Without `has_more` this page isn't accepted, so the first load fails.
  fake.service['/friends?page_size=100'] = { items: friends }
  manager.selected = 's1'
  manager.fields.state = aLongConversation(1)
  manager.announce()

  await button(page, '分享对话').click()
  await page.getByText('接收方列表暂不可用。').waitFor()
  fake.service['/friends?page_size=100'] = { items: friends, has_more: false }
  await page.getByRole('dialog').getByRole('button', { name: '重试' }).click()
  await page.getByRole('checkbox', { name: '全选已加载内容' }).click()
  // `permanent_shares` isn't among the capabilities above, so this choice is closed.
  expect(await button(page, '永久').isDisabled()).toBe(true)
  await page.getByText('同事 100').hover()
  await page.mouse.wheel(0, 20_000)
  await page.getByText('同事 399').click()
  await button(page, '发送给 1 个').click()
  await button(page, '查看分享记录').waitFor()
  await button(page, '查看分享记录').click()

  await page.getByText('同事 399 · 结果未确认').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await button(page, '继续发送').click()
  await page.getByText('同事 399 · 已发送').waitFor()
  // A settled job offers neither resume nor cancel. The empty text belongs to the close button.
  expect(await page.getByRole('dialog').getByRole('button').allInnerTexts()).toEqual(['', '刷新状态'])
  await page.keyboard.press('Escape')
  // Closing gives the focus back to the button that opened the dialog.
  await button(page, '分享对话').and(page.locator(':focus')).waitFor()
})
