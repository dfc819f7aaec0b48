import assert from 'node:assert/strict'
import { setTimeout as sleep } from 'node:timers/promises'
import { Colleague, until } from '../support/journeys/colleague.ts'
import { seededRandom } from '../support/random.ts'
import { type Conversation, TestMessenger } from '../support/services/messenger.ts'
import { faults, TestServices } from '../support/services.ts'
import { untilAllEnd } from '../support/trials.ts'

const groupName = '肝脏代谢组'
const writingRoutes = /^(POST|PUT) .*collaboration.*\/(messages|files|recall|message-pins\/\w+)$/

interface Trial {
  services: TestServices
  random: () => number
  endsAt: number
  /** How many messages were written to each conversation, and what went wrong meanwhile. */
  counts: Record<'direct' | 'group' | 'kills' | 'lostAnswers' | 'outages', number>
}

/**
 * Two applications write, recall, pin and send files in a conversation and a group, while answers are lost, the services
 * go down and either is killed. Throws unless both end with the same messages in the same order, each once.
 */
export async function chatUnderFaults(durationMs: number, seed: number): Promise<Trial['counts']> {
  const services = await TestServices.start()
  const messenger = new TestMessenger(services)
  const accounts = [services.trial, services.addAccount({ nickname: '苏禾' })] as const
  const conversations = { direct: messenger.direct(...accounts), group: messenger.group(groupName, ...accounts) }
  const people = await Promise.all(accounts.map(account => Colleague.signIn(services, account)))
  const titleFor = (place: number, kind: string) =>
    kind === 'group' ? groupName : (accounts[1 - place]?.nickname ?? '')
  const counts = { direct: 0, group: 0, kills: 0, lostAnswers: 0, outages: 0 }
  const trial = { services, random: seededRandom(seed), endsAt: Date.now() + durationMs, counts }
  try {
    await untilAllEnd([
      interrupt(trial),
      ...people.map((person, place) => chat(trial, person, kind => titleFor(place, kind))),
    ])
    for (const kind of ['direct', 'group'] as const) {
      assert.equal(messenger.texts(conversations[kind]).length, counts[kind], `Messages in the ${kind} conversation`)
      await Promise.all(people.map((person, place) => person.open(titleFor(place, kind))))
      await untilBothHold(people, conversations[kind], counts[kind])
    }
    return counts
  } finally {
    await Promise.all(people.map(person => person.leave()))
    await services.close()
  }
}

async function chat({ services, random, endsAt, counts }: Trial, person: Colleague, titleOf: (kind: string) => string) {
  for (let round = 0; round < 4 || Date.now() < endsAt; round++) {
    const kind = random() < 0.5 ? 'direct' : 'group'
    counts[kind]++
    const text = `${kind}-${counts[kind]}${random() < 0.25 ? '.txt' : ''}`
    await person.open(titleOf(kind))
    if (random() < 0.4) {
      services.faults.next(writingRoutes, faults.loseAnswer())
      counts.lostAnswers++
    }
    await person.write(text)
    const isKilled = round % 4 === 1
    if (isKilled) {
      await sleep(random() * 200)
      await person.killAndStart()
      await person.open(titleOf(kind))
      counts.kills++
    }
    await person.seeThrough(text, { mayBeLost: isKilled })
    if (random() < 0.4) await person.chooseOn(text, random() < 0.5 ? '撤回' : 'Pin 消息')
  }
}

async function interrupt({ services, random, endsAt, counts }: Trial): Promise<void> {
  // After an outage the pollers stay away for a quarter of a minute, so more of them would leave little time to write.
  for (; endsAt - Date.now() > 25_000; await sleep(Math.min(60_000, endsAt - Date.now()))) {
    await sleep(5000 + random() * 10_000)
    await services.stop()
    await sleep(random() * 1500)
    await services.resume()
    counts.outages++
  }
}

async function untilBothHold(people: Colleague[], { id }: Conversation, count: number): Promise<void> {
  let held: string[][] = []
  await until('the same messages in both windows', async () => {
    for (const person of people) await person.retryWhatFailed()
    held = await Promise.all(people.map(({ page }) => page.evaluate(keptMessages, id)))
    // A window that has been away for long holds only the newest pages.
    const length = Math.min(...held.map(messages => messages.length))
    const [one, other] = held.map(messages => String(messages.slice(-length)))
    const isUnbroken = held.every(messages =>
      messages.every((line, place) => line.startsWith(`${count - messages.length + place + 1} `)),
    )
    return length >= Math.min(count, 50) && isUnbroken && one === other
  }).catch(cause => assert.fail(`${cause}\n${held.join('\n')}`))
}

/** Runs in the page, so it can use nothing else of this file. */
async function keptMessages(id: string): Promise<string[]> {
  const snapshot = await window.desktop.snapshot()
  const views = await window.desktop.collaborationView({
    kind: 'load',
    revision: (snapshot.ok && snapshot.value.account.revision) || 0,
  })
  const { chunks = [], receipts = [] } = (views.ok && views.value.find(view => view.id === id)?.window) || {}
  const fetched = chunks.flatMap(chunk => chunk.items)
  // A poll can bring a message before the answer to sending it does; the stream then shows it once.
  const onlyConfirmed = receipts.filter(sent => !fetched.some(message => message.message_id === sent.message_id))
  return [...fetched, ...onlyConfirmed]
    .sort((a, b) => a.sequence_no - b.sequence_no)
    .map(message => `${message.sequence_no} ${message.message_id} ${message.message_type}`)
}
