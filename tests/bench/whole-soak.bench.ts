/*
 * Looks for growth by comparing the memory, open files and processes of one busy installation
 * after about 5 and about 30 minutes. Both ends count from the same start, so the second call of
 * workUntil carries on from the first. Each late value is divided by its early one: 44 open files
 * after 40 give 1.1, just within the goal.
 */
import { readdir } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { TestServices } from '../support/services.ts'
import { BusyScientist } from '../whole/busy-scientist.ts'
import { slowDown } from '../whole/slow-world.ts'
import type { Figure } from './measuring/figure.ts'
import { heldMemoryMb } from './measuring/process-costs.ts'

const minuteMs = 60_000
/** After the last step the runtimes end, and half a minute later both V8s have given back what was only garbage. */
const restMs = minuteMs
const warmMs = 5 * minuteMs
const wholeMs = 30 * minuteMs

/** Half an hour of work, over and over. */
export default async function* (): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const scientist = await BusyScientist.start(services)
  const { installation } = scientist.person
  const start = Date.now()
  async function workUntil(endMs: number) {
    // The clock is looked at only between whole cycles, so no reading interrupts work, and each
    // comes somewhat after endMs.
    do {
      const world = await slowDown(services)
      await scientist.beginEverything()
      await world.untilAllIsUnderWay()
      world.goOn()
      await scientist.seeThrough()
      await scientist.checkOnce()
      await scientist.tidyUp()
    } while (Date.now() - start < endMs)
    await sleep(restMs)
    const processes = await installation.processes()
    // A process that has ended since it was listed counts as having no open files.
    const files = await Promise.all(processes.map(({ pid }) => readdir(`/proc/${pid}/fd`).catch(() => [])))
    return {
      memory: await heldMemoryMb(installation),
      'open files': files.flat().length,
      processes: processes.length,
    }
  }
  try {
    const early = await workUntil(warmMs)
    const late = await workUntil(wholeMs)
    for (const [name, value] of Object.entries(late)) {
      const before = early[name as keyof typeof early]
      yield {
        name: `${name} after 30 minutes, against the ${Math.round(before)} after 5`,
        value: value / before,
        unit: 'times',
        goal: { atMost: 1.1 },
      }
    }
  } finally {
    await scientist.person.leave()
    await services.close()
  }
}
