/*
 * Checks how recipients are loaded page by page and how the recent ones are picked from earlier
 * jobs. The pages come from small fakes in place of a service, so each faulty answer can be tied
 * to its own message.
 */
import { expect, test } from 'vitest'
import { aJob } from '../sharing.fixture.ts'
import { loadShareRecipients, type ReadRecipientPage, recentShareRecipients } from './recipients.ts'

const { signal } = new AbortController()
const friend = (friendship_id: string, display_name: unknown) => ({ friendship_id, display_name })

test('friends and groups of all pages are listed once, by name', async () => {
  // The keys are kind plus cursor, so friend2 is the second page of friends. Friend a is on both
  // pages, and the later name wins.
  const pages: Record<string, unknown> = {
    friend: { items: [friend('a', '旧名'), friend('b', '周远')], has_more: true, next_cursor: '2' },
    friend2: { items: [friend('a', '陈默')], has_more: false },
    group: { items: [{ group_id: 'g', name: null }], has_more: false },
  }
  const read: ReadRecipientPage = async (kind, cursor = '') => pages[kind + cursor]
  const names = async (groups: boolean) => (await loadShareRecipients(groups, read, signal)).map(({ name }) => name)
  expect(await names(true)).toEqual(['陈默', '研究群', '周远'])
  expect(await names(false)).toEqual(['陈默', '周远'])
})

// The last case gives a new, longer cursor each time. No cursor repeats, so only the page limit
// ends the loading.
test.each<[(cursor?: string) => unknown, string]>([
  [() => ({ items: [] }), '接收方列表暂不可用。'],
  [() => ({ items: [friend('a', null)], has_more: false }), '接收方列表包含无效条目，请重试。'],
  [() => ({ items: [], has_more: true }), '接收方分页异常，请重新打开分享。'],
  [() => ({ items: [], has_more: true, next_cursor: 'same' }), '接收方分页异常，请重新打开分享。'],
  [cursor => ({ items: [], has_more: true, next_cursor: `${cursor}+` }), '接收方数量超过当前加载范围。'],
])('a faulty list is refused: %#', async (pageAt, refusal) => {
  await expect(loadShareRecipients(false, async (_, cursor) => pageAt(cursor), signal)).rejects.toThrow(refusal)
})

test('the recent ones are the known recipients whom a share has reached, the latest first', () => {
  const recipients = ['a', 'b', 'c', 'd'].map(id => ({ kind: 'friend', id, name: id }) as const)
  const on = (day: number) => `2026-03-0${day}T00:00:00Z`
  // For b the later of days 5 and 1 counts. The second job has no confirmation time and falls back
  // to its creation on day 3, so a follows b. The unconfirmed c is left out, and so is d, because
  // the job reached a group and not the friend with that id.
  const jobs = [
    aJob('1', { id: 'b', confirmedAt: on(5) }),
    aJob('2', { id: 'a' }, { createdAt: on(3) }),
    aJob('3', { id: 'b', confirmedAt: on(1) }),
    aJob('4', { id: 'c', status: 'unknown' }),
    aJob('5', { id: 'd', kind: 'group' }),
  ]
  expect(recentShareRecipients(recipients, jobs).map(({ id }) => id)).toEqual(['b', 'a'])
})
