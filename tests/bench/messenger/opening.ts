/*
 * Compares how long a conversation of 100,000 messages takes to open with one of 100, from the
 * click to the frame that shows the last message. All are filled beforehand, and another
 * conversation is open when the timing begins.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { type Figure, median } from '../measuring/figure.ts'
import { type Scene, timeOfRow } from './scene.ts'

export async function* opening({ reader, aFriend }: Scene): AsyncIterable<Figure> {
  // A conversation opens from the cache the second time, so each is opened once.
  const names = Array.from({ length: 3 }, (_, round) => [`短 ${round}`, `长 ${round}`] as const)
  aFriend('先开的', 100)
  for (const [short, long] of names) {
    aFriend(short, 100, number => `${short} ${number === 100 ? '完' : number}`)
    aFriend(long, 100_000, number => `${long} ${number === 100_000 ? '完' : number}`)
  }
  await reader.open('先开的')
  async function timeOpening(name: string): Promise<number> {
    await sleep(2000)
    // The watch has to start before the click, as it reacts to changes and could miss a row that
    // is already there.
    const shown = reader.page.evaluate(timeOfRow, `${name} 完`)
    const start = await reader.entry(name).evaluate((entry: HTMLElement) => {
      entry.click()
      return Date.now()
    })
    return (await shown) - start
  }
  const ratios = []
  for (const [short, long] of names) ratios.push((await timeOpening(long)) / (await timeOpening(short)))
  yield { name: 'opening 100,000 messages against 100', value: median(ratios), unit: 'times', goal: { atMost: 1.2 } }
}
