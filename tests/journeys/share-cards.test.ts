/*
 * Looks at single share cards in the messenger under awkward conditions. One test opens a share
 * with extremely deep nesting and checks what closes its viewer. The other sends a share that
 * fails at first to a friend without a conversation. Shares and messages from the friend are
 * placed straight in the services, while the app reads, sends and retries.
 */
import { expect, test } from 'vitest'
import {
  chooseFromMenuOf,
  enterMessenger,
  entryOf,
  prepareMessenger,
  rowOf,
} from '../support/journeys/messenger-journey.ts'
import { openShare, sendShare, tickRecipients } from '../support/journeys/share-journey.ts'
import { faults } from '../support/services.ts'

/**
 * For example, nested('(', ')', 3) gives '(((x)))'.
 */
const nested = (opening: string, closing: string, depth: number) => `${opening.repeat(depth)}x${closing.repeat(depth)}`

test('a share that is nested without end can be read, and a recall closes it but new messages do not', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { office, trial } = journey.services
  const { snapshots, deliveries } = office.sharing
  // The first two are nested far too deeply to be typeset, as a formula and as emphasis. The last,
  // at 8 levels, is an ordinary formula that must still work beside them.
  const texts = [`$${nested('\\frac1{', '}', 400)}$`, nested('*a ', '* b', 6000), `$${nested('\\frac1{', '}', 8)}$`]
  const content = { messages: texts.map(text => ({ role: 'agent' as const, text })) }
  const snapshotId = snapshots.create(friend.id, { kind: 'agent_text', title: '连分数', note: '', content })
  const terms = { recipientId: messenger.befriend(friend, trial), permissions: [], expiresAt: null }
  // Each call delivers the same snapshot again, so a new card can be had after the first is
  // recalled.
  const share = () => deliveries.publish(friend.id, deliveries.create(friend.id, { snapshotId, ...terms }), 'card')
  const [card] = share()
  await enterMessenger(journey)
  await entryOf(journey, '苏禾').click()

  const viewer = await openShare(journey, '连分数')
  // One typeset formula is the one with 8 levels. The one with 400 stays as its source text, which
  // the next line checks. The long limit leaves time to get through the nesting.
  await expect.poll(() => viewer.locator('.katex').count(), { timeout: 40_000 }).toBe(1)
  expect(await viewer.locator('.vrd-formula').first().innerText()).toMatch(/^\\frac1/)
  messenger.recall(chat, friend, card?.message_id ?? '')
  await viewer.waitFor({ state: 'detached' })

  share()
  await openShare(journey, '连分数')
  // So many messages push the card out of the rendered part of the conversation. The viewer must
  // stay open even though the card it came from is gone from the page.
  for (let number = 1; number <= 70; number++) messenger.send(chat, friend, `消息 ${number}`)
  await journey.page.getByText('消息 70').last().waitFor()
  await journey.page.locator('.vrd-share-card').waitFor({ state: 'detached' })
  expect(await viewer.isVisible()).toBe(true)
})

test('the first share to a friend, sent again after a failure, appears in the conversation that it opens', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { services } = journey
  // They are friends but haven't written to each other, so the share is the first thing in their
  // conversation.
  messenger.befriend(services.trial, services.addAccount({ nickname: '陈默' }))
  messenger.send(chat, friend, '引物到了')
  await enterMessenger(journey)
  await entryOf(journey, '苏禾').click()
  await chooseFromMenuOf(journey, rowOf(journey, '引物到了'), '转发')
  await tickRecipients(journey, '好友：陈默')
  // Fails one request, so the retry further down gets through.
  services.faults.next(/forward-batches$/, faults.answerWith(503))
  await sendShare(journey)

  await journey.page.getByPlaceholder('搜索好友、群聊或消息').fill('陈默')
  await journey.control('button', /^陈默/).click()
  await journey.control('button', '重试发送').click()
  await rowOf(journey, '引物到了')
    .getByText(/^转发自 苏禾/)
    .waitFor()
})
