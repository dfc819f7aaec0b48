/*
 * Compares when a message shows on the reader's screen with when a bare client hears of it. Both
 * waits begin before the message is sent, and a sample is the difference between their two clock
 * times.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, median } from '../measuring/figure.ts'
import { type Scene, timeOfRow } from './scene.ts'

const arrivals = 15

export async function* arrival({ services, messenger, reader, aFriend }: Scene): AsyncIterable<Figure> {
  const { friend, chat } = aFriend('苏禾', 30)
  await reader.open('苏禾')
  const token = services.tokenFor()
  const feed = async (query: string) =>
    (await services.request(`GET /api/v1/collaboration/changes?${query}`, { token })).json()
  const samples = []
  for (let round = 0; round < arrivals; round++) {
    await sleep(1500)
    // Taken anew in each round, so that the long poll can't answer with an earlier message.
    const { next_cursor } = await feed('wait_seconds=0')
    const heard = feed(`wait_seconds=20&cursor=${encodeURIComponent(next_cursor)}`).then(() => Date.now())
    const shown = reader.page.evaluate(timeOfRow, `第 ${round} 条`)
    await sleep(200)
    messenger.send(chat, friend, `第 ${round} 条`)
    samples.push((await shown) - (await heard))
  }
  yield {
    name: 'a message on screen, after a bare client hears of it',
    value: median(samples),
    unit: 'ms',
    goal: { atMost: 150 },
  }
}
