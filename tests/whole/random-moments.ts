/*
 * Repeats the busy round with an interruption after a random delay, in several trials side by
 * side. The seed fixes a trial's delays and its order of interruptions, though not the timing of
 * the processes themselves. A failure ends its trial and is rethrown with the seed and the story
 * so far.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { seededRandom } from '../support/random.ts'
import { TestServices } from '../support/services.ts'
import { untilAllEnd } from '../support/trials.ts'
import { BusyScientist } from './busy-scientist.ts'
import { interruptions } from './interruptions.ts'
import { slowDown } from './slow-world.ts'

const longestDelayMs = 3000
const patienceMs = 5 * 60_000

interface Scale {
  moments: number
  sideBySide: number
}

/** Throws when after one of them something is lost, or has happened twice. Each scientist has services of their own. */
export async function interruptAtRandomMoments({ moments, sideBySide }: Scale): Promise<number> {
  // Rounded up, so more may run than were asked for: 10 moments over 4 trials make 3 each, and 12
  // is returned.
  const momentsEach = Math.ceil(moments / sideBySide)
  await untilAllEnd(Array.from({ length: sideBySide }, (_, index) => runTrial(index + 1, momentsEach)))
  return momentsEach * sideBySide
}

async function runTrial(seed: number, moments: number): Promise<void> {
  const services = await TestServices.start()
  const random = seededRandom(seed)
  const scientist = await BusyScientist.start(services)
  const all = Object.entries(interruptions)
  const story: string[] = []

  async function interruptOnce(index: number): Promise<void> {
    // Each trial starts one entry further and then goes round: with 7 entries, seed 1 begins at
    // position 1 and reaches position 0 at its seventh moment.
    const [name, interrupt] = all[(seed + index) % all.length] ?? []
    const afterMs = random() * longestDelayMs
    story.push(`${name} after ${Math.round(afterMs)} ms`)
    const world = await slowDown(services)
    await scientist.beginEverything()
    // Released before the interruption, so the work may be at any stage, or finished, when it
    // comes.
    world.goOn()
    await sleep(afterMs)
    await interrupt?.(scientist.person, services)
    await scientist.seeThrough()
    await scientist.checkOnce()
    await scientist.tidyUp()
  }

  try {
    // A request of the window that is never answered would hold the trial for good.
    const tooLong = () => sleep(patienceMs, undefined, { ref: false }).then(() => Promise.reject(new Error('It hangs')))
    // Each moment gets a time limit of its own. The timers of finished moments run on, but don't
    // keep the process alive.
    for (let index = 0; index < moments; index++) await Promise.race([interruptOnce(index), tooLong()])
  } catch (cause) {
    const { output } = scientist.person.installation
    throw new Error([`The trial with seed ${seed} failed:`, ...story, output].join('\n'), { cause })
  } finally {
    await scientist.person.leave()
    await services.close()
  }
}
