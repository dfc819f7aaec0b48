/*
 * Measures sharing from one test account to another: choosing recipients, sending a large folder,
 * the arrival of an answer in the friend's window, and listing many finished shares. The picker
 * needs no services. The other measurements each get fresh ones from `withSender`, along with a
 * befriended account and a sender whose agent gave the chosen answer. They run one after another,
 * and each set of services is closed before the next starts.
 */
import assert from 'node:assert/strict'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ShareRecipient } from '../../common/sharing/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { Sender } from '../share-kills/sender.ts'
import { Colleague } from '../support/journeys/colleague.ts'
import { TestMessenger } from '../support/services/messenger.ts'
import { type TestAccount, TestServices } from '../support/services.ts'
import { type Figure, median } from './measuring/figure.ts'
import { inspectable } from './measuring/main-thread.ts'
import { largeFolder } from './sharing/large-folder.ts'
import { picker } from './sharing/picker.ts'

/**
 * The arguments `withSender` has ready for a measurement. One that needs fewer may leave out the
 * last, as `largeFolder` does.
 */
type Measure = (
  services: TestServices,
  sender: Sender,
  recipient: ShareRecipient,
  friend: TestAccount,
) => AsyncIterable<Figure>

export default async function* bench(): AsyncIterable<Figure> {
  yield* picker()
  yield* withSender('条带清楚。', largeFolder)
  yield* withSender('条带清楚。', arrival)
  // Three bytes a character, so that 50 of it are 15 MiB.
  yield* withSender('胶'.repeat((15 * MiB) / 50 / 3), listing)
}

async function* withSender(answer: string, measure: Measure): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const friend = services.addAccount({ nickname: '苏禾' })
  const recipient = { kind: 'friend', id: new TestMessenger(services).befriend(services.trial, friend) } as const
  const sender = await Sender.start(services, services.trial, answer, inspectable)
  try {
    // Delegating inside the `try` means the sender also leaves and the services also close when
    // the consumer stops early or a measurement throws.
    yield* measure(services, sender, recipient, friend)
  } finally {
    await sender.person.leave()
    await services.close()
  }
}

async function* arrival(...[services, sender, recipient, friend]: Parameters<Measure>): AsyncIterable<Figure> {
  const messenger = new TestMessenger(services)
  const chat = messenger.direct(services.trial, friend)
  messenger.fill(chat, 10)
  const reader = await Colleague.signIn(services, friend)
  const { page } = sender.person
  async function msUntilShown(send: () => Promise<unknown>): Promise<number> {
    await sleep(1500)
    // Not awaited, because it resolves only when a new row shows. The pause after it gives the
    // page time to note its last row and start observing. A message sent too early would itself
    // become the row to compare with, and the wait would go on for another.
    const shown = reader.stream.evaluate(timeOfNextRow)
    await sleep(200)
    // Wall-clock time, since the other end is read in the reader's page, where `performance.now()`
    // counts from a different origin.
    const start = Date.now()
    await send()
    return (await shown) - start
  }
  try {
    await reader.open(services.trial.nickname)
    const source = await sender.agentSource('answer')
    const revision = await sender.revision()
    const path = `/v1/collaboration/direct-conversations/${chat.id}/messages`
    const delays = []
    for (let round = 0; round < 9; round++) {
      const message = { method: 'POST', path, body: { body: '你好' }, key: newId(), revision } as const
      const plainMs = await msUntilShown(() => page.evaluate(sent => window.desktop.businessRequest(sent), message))
      // The draft is made before the clock starts, so only queueing and delivery are timed.
      const request = {
        kind: 'enqueue',
        draft: await sender.draftOf(source, { recipients: [recipient] }),
        revision,
      } as const
      // Each share is set against the plain message of its own round: 420 ms after 180 gives 240,
      // and the figure is the median of nine such differences.
      delays.push((await msUntilShown(() => page.evaluate(sent => window.desktop.share(sent), request))) - plainMs)
    }
    yield {
      name: 'an answer in the other window, later than a message',
      value: median(delays),
      unit: 'ms',
      goal: { atMost: 300 },
    }
  } finally {
    await reader.leave()
  }
}

async function* listing(...[, sender, recipient]: Parameters<Measure>): AsyncIterable<Figure> {
  const listMs = async () => median(await sender.person.page.evaluate(timeListings, await sender.revision()))
  const source = await sender.agentSource('answer')
  // Measured with no share made yet, so that the cost of the call itself can be subtracted at the
  // end.
  const emptyMs = await listMs()
  for (let count = 0; count < 50; count++) {
    const draft = await sender.draftOf(source, { recipients: [recipient] })
    // Each share must be completed before the next is drafted, so the second listing finds 50
    // finished ones.
    assert.equal((await sender.ask({ kind: 'send', draft })).job.status, 'completed')
  }
  yield {
    name: 'listing 50 shares of 15 MiB, above none',
    value: (await listMs()) - emptyMs,
    unit: 'ms',
    goal: { atMost: 2 },
  }
}

/** Runs in the page. */
async function timeListings(revision: number): Promise<number[]> {
  const samples = []
  while (samples.length < 200) {
    const start = performance.now()
    const result = await window.desktop.share({ kind: 'jobs', revision })
    // A refused call would be quick and flatter the median, so it ends the measurement instead.
    if (!result.ok) throw new Error(result.message)
    samples.push(performance.now() - start)
  }
  return samples
}

/** Runs in the page: the time of the frame that first shows another message at the end. */
function timeOfNextRow(stream: HTMLElement): Promise<number> {
  const lastRow = () => [...stream.querySelectorAll('article')].at(-1)
  const before = lastRow()
  return new Promise(resolve => {
    const observer = new MutationObserver(() => {
      // Compares the elements themselves, so changes elsewhere in the stream or inside the last
      // row are passed over.
      if (lastRow() === before) return
      observer.disconnect()
      requestAnimationFrame(() => resolve(Date.now()))
    })
    observer.observe(stream, { childList: true, subtree: true })
  })
}
