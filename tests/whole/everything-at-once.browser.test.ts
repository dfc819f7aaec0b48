/*
 * Runs one round for each entry of `interruptions`, with the world held still while the
 * interruption happens, then released to finish and be counted.
 */
import { onTestFinished, test } from 'vitest'
import { startServices } from '../support/services.ts'
import { BusyScientist } from './busy-scientist.ts'
import { interruptions } from './interruptions.ts'
import { slowDown } from './slow-world.ts'

test.each(Object.keys(interruptions))(
  'everything under way at once happens once, also when %s comes between',
  async name => {
    const services = await startServices()
    const scientist = await BusyScientist.start(services)
    onTestFinished(() => scientist.person.leave())
    const world = await slowDown(services)
    await scientist.beginEverything()
    // Without this wait the interruption could come before some of the work has begun.
    await world.untilAllIsUnderWay()

    await interruptions[name]?.(scientist.person, services)
    world.goOn()

    await scientist.seeThrough()
    await scientist.checkOnce()
  },
)
