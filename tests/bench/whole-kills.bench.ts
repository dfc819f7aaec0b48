import { setTimeout as sleep } from 'node:timers/promises'
import { seededRandom } from '../support/random.ts'
import { TestServices } from '../support/services.ts'
import { BusyScientist } from '../whole/busy-scientist.ts'
import { interruptions } from '../whole/interruptions.ts'
import { slowDown } from '../whole/slow-world.ts'
import type { Figure } from './figure.ts'

const moments = 200
const longestDelayMs = 3000

/** Throws at the first interruption after which something is lost, or has happened twice. */
export default async function* (): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const scientist = await BusyScientist.start(services)
  const random = seededRandom(1)
  const all = Object.values(interruptions)
  let survived = 0
  try {
    for (; survived < moments; survived++) {
      const world = await slowDown(services)
      await scientist.beginEverything()
      world.goOn()
      await sleep(random() * longestDelayMs)
      await all[survived % all.length]?.(scientist.person, services)
      await scientist.seeThrough()
      await scientist.checkOnce()
    }
  } finally {
    await scientist.person.leave()
    await services.close()
  }
  const name = 'interruptions at random moments after which everything had happened once'
  yield { name, value: survived, unit: '', goal: { atLeast: moments } }
}
