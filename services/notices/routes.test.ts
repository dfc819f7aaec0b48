/*
 * Tests the notice routes over HTTP against started services, while the changes themselves are
 * made directly on the office's objects. `aNoticeReader` plays a client: it reads the policy and
 * the announcements, waits for changes and sends receipts. The cases cover the state and hash of
 * the policy, the rules for receipts, and the end of a long poll.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf } from '../answers.fixture.ts'

const base = '/api/v1/client'
const machine = { platform: 'linux', architecture: 'x64' }
const client = { ...machine, channel: 'beta', version: '0.1.0' }

async function aNoticeReader() {
  const services = await startServices()
  const token = services.tokenFor()
  const get = async (path: string, query: Record<string, string>, bearer?: string) =>
    (await answerOf(services.request(`GET ${base}/${path}?${new URLSearchParams(query)}`, { token: bearer }))).body
  return {
    services,
    // Sent without a token, since the policy can be read before anyone signs in.
    policy: () => get('release-policy', { ...client, app_id: 'vrd-desktop', installation_id: 'a'.repeat(36) }),
    // The list is newest first, so the first item is the latest announcement. Another token reads
    // it as another account.
    newest: async (reader = token) => (await get('announcements', { ...client, locale: 'zh-CN' }, reader)).items[0],
    watch: async (since: string) => (await get('announcement-changes', { since, wait_seconds: '25' }, token)).revision,
    confirm(id: number, event_type: string, digit: string) {
      // The digit makes the event id, so the same digit means the same event sent again. The
      // revision is always 1.
      const receipt = { event_id: `vrd-${digit.repeat(32)}`, revision: 1, event_type, client_version: '0.1.0' }
      const body = { ...machine, ...receipt, metadata: {} }
      return services.request(`POST ${base}/announcements/${id}/events`, { token, body })
    },
  }
}

// A version equal to a bound isn't below it, hence `allowed` in the second row.
test.each([
  [{}, 'allowed'],
  [{ min_supported_version: '0.1.0', target_version: '0.1.0' }, 'allowed'],
  [{ target_version: '0.2.0' }, 'warning'],
  [{ min_supported_version: '0.1.1', target_version: '0.2.0' }, 'blocked'],
])('under the rules %j version 0.1.0 is %s, and the hash covers the sorted answer', async (rules, state) => {
  const { services, policy } = await aNoticeReader()
  services.office.releasePolicy.set(rules)
  const { policy_hash, ...answer } = await policy()
  expect(answer.policy).toMatchObject({ state, update_required: state === 'blocked' })
  // An array as the second argument picks the keys at every level and sets their order, so it has
  // to name those of the answer and those of the policy.
  const sorted = JSON.stringify(answer, [...Object.keys(answer), ...Object.keys(answer.policy)].sort())
  expect(policy_hash).toBe(createHash('sha256').update(sorted).digest('hex'))
})

test('a receipt counts once, never moves back, and belongs to one account and revision', async () => {
  const { services, newest, confirm } = await aNoticeReader()
  const banner = { title: '维护', presentation: 'banner' } as const
  const id = services.office.announcements.publish(banner)
  // Three receipts are sent but two effects are expected: the second repeats the event id of the
  // first. The later `seen` is stored, yet doesn't lower the state.
  await confirm(id, 'dismissed', '1')
  await confirm(id, 'dismissed', '1')
  await confirm(id, 'seen', '2')

  expect(services.effects('announcement-receipt.stored')).toHaveLength(2)
  expect(await newest()).toMatchObject({ id, receipt_state: 'dismissed' })
  expect(await newest(services.tokenFor(services.addAccount()))).toMatchObject({ id, receipt_state: 'unseen' })
  // The same content under a new revision is enough to make the state `unseen` again.
  services.office.announcements.revise(id, banner)
  expect(await newest()).toMatchObject({ id, revision: 2, receipt_state: 'unseen' })
  services.office.announcements.withdraw(id)
  expect((await confirm(id, 'seen', '3')).status).toBe(404)
})

test('the long poll ends with a new announcement, and with a new policy', async () => {
  const { services, watch } = await aNoticeReader()
  const { announcements, releasePolicy } = services.office
  // An empty `since` equals no hash, so this request returns at once with the present revision.
  const revisions = [await watch('')]
  // `set({})` leaves the rules as they were, but its new row moves `policy_revision` from 0 to 1,
  // and that alone changes the hash.
  for (const change of [
    () => announcements.publish({ title: '新', presentation: 'banner' }),
    () => releasePolicy.set({}),
  ]) {
    const held = watch(revisions.at(-1))
    // The change must wait until the poll has arrived; made earlier, it would be answered at once
    // and no waiting would be tested. The first poll is the second such request, hence the added
    // 1.
    await expect.poll(() => services.requests(/announcement-changes/)).toHaveLength(revisions.length + 1)
    change()
    revisions.push(await held)
  }
  expect(new Set(revisions).size).toBe(3)
})
