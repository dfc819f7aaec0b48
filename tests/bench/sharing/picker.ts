/*
 * Opens the dialog for sharing a conversation in a browser window with a fake desktop behind it,
 * then searches and ticks while the page's thread is watched. The figure is the number of
 * stretches over 50 ms. The fake's answers are set before the dialog opens, and watching starts
 * only once the friends are there, so opening isn't counted.
 */
import { chromium } from 'playwright-core'
import { aReply } from '../../../renderer/base/page.fixture.ts'
import { aCandidate, aSource } from '../../../renderer/sharing/sharing.fixture.ts'
import { aLongConversation, paragraph } from '../../../renderer/workspace/conversation/long-conversation.fixture.ts'
import { installedChromium } from '../../support/window/driven-chromium.ts'
import type { FakeDesktop } from '../../support/window/fake-desktop.ts'
import type { Figure } from '../measuring/figure.ts'
import { MeasuredWindow } from '../measuring/measured-window.ts'

const pages = 20
const pageSize = 100

export async function* picker(): AsyncIterable<Figure> {
  const browser = await chromium.launch({ executablePath: installedChromium() })
  try {
    const window = await MeasuredWindow.onWorkspace(browser)
    const { page, manager } = window
    offerMuch(manager.fake)
    manager.selected = 's1'
    manager.fields.state = aLongConversation(1)
    manager.announce()
    await page.getByRole('button', { name: '分享对话' }).click()
    // Not by role: that search is the driver's work, but runs on the page's thread.
    const labelled = (label: string) => page.locator(`[aria-label="${label}"]`)
    await labelled('选择好友：同事 0').waitFor()
    // Lets the work of opening die down before the watch begins.
    await page.waitForTimeout(1000)
    const stretches = await window.watchStretches()
    // Typed key by key, so the list is filtered after each character as for a person. Clicking the
    // first box that isn't ticked makes each search add a recipient and never take one away.
    for (const search of ['1', '19', '同事 7']) {
      await labelled('搜索好友或群').pressSequentially(search)
      await page.locator('[aria-label="全部接收方"] [aria-checked="false"]').first().click()
      await labelled('搜索好友或群').clear()
    }
    for (const label of ['选择消息：我 1', '全选已加载内容', '选择消息：我 2', '全选已加载内容', '全选已加载内容']) {
      await labelled(label).click()
    }
    const value = (await stretches()).length
    yield { name: 'the picker, searching and ticking: stretches over 50 ms', value, unit: '', goal: { atMost: 0 } }
  } finally {
    await browser.close()
  }
}

/** 100 candidates and 2,000 friends. */
function offerMuch(fake: FakeDesktop): void {
  const parts = [{ id: 'p', revision: '1', kind: 'text', text: paragraph.repeat(4) } as const]
  const source = aSource(Array.from({ length: 100 }, (_, order) => aCandidate(order, { parts })))
  fake.answerKinds('vrd:share', { source: () => ({ source }), jobs: () => ({ jobs: [] }) })
  fake.answer('vrd:business-request', ({ path }) => {
    // No friends here, so all of them have to come through the pages below. Every path but this
    // one is answered with such a page.
    if (path.endsWith('/bootstrap')) return aReply({ principal: { id: 'me' }, friends: [] })
    // A request without a cursor gets page 0. Cursor 19 gives friends 1900 to 1999 and, as 20
    // isn't below 20, ends the list.
    const at = Number(/cursor=(\d+)/.exec(path)?.[1] ?? 0)
    const numbers = Array.from({ length: pageSize }, (_, index) => at * pageSize + index)
    const items = numbers.map(number => ({ friendship_id: `f${number}`, display_name: `同事 ${number}` }))
    return aReply({ items, has_more: at + 1 < pages, next_cursor: String(at + 1) })
  })
}
