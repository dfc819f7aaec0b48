/*
 * Checks that each operation in the table has its effect once when the process dies, the network
 * fails or the server answers twice. A case starts its own services, prepares an attempt and
 * disturbs its first run; where that run is cut short, a second run with the same attempt has to
 * finish the work. The verdict comes from the effects the service has recorded, not from what a
 * run reports. In the kill test the first run is a child process, and the second happens here, on
 * the same folder.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { beforeAll, describe, expect, test } from 'vitest'
import { newId } from '../../lib/pure/clock.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { faults, startServices, type TestServices } from '../support/services.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { type Attempt, attempt } from './attempt.ts'
import { operations } from './operations.ts'

let doomedProgram = ''

beforeAll(async () => {
  doomedProgram = await bundleProgram('tests/exactly-once/doomed-attempt.ts')
})

/**
 * Settles the id, the folder and the prepared values once, so that a second run asks for the same
 * thing and finds what the first one stored. The result must survive JSON, since a child process
 * gets it as an argument.
 */
async function aNewAttempt(services: TestServices, operation: string): Promise<Attempt> {
  const { phone, password } = services.trial
  return {
    operation,
    id: newId(),
    prepared: operations[operation]?.prepare?.(services.office, services.trial.id),
    origin: services.origin,
    userData: await temporaryFolder(),
    user: { phone, password },
  }
}

/** Returns whether the process came to its end before that step. */
async function survives(given: Attempt, fatalStep: number): Promise<boolean> {
  const child = fork(doomedProgram, [JSON.stringify(given), String(fatalStep)], { execArgv: [], silent: true })
  // Reading starts before the wait for the end, so the pipe can't fill up and block the child.
  const complaints = child.stderr && text(child.stderr)
  let isDone = false
  child.on('message', () => {
    isDone = true
  })
  await once(child, 'close')
  // A process that has failed by itself must not pass for one that was killed.
  expect(await complaints).not.toMatch(/Error/)
  return isDone
}

describe.each(Object.entries(operations))('%s happens once', (name, { request, effect, lookup }) => {
  test('when the process is killed after each of its steps in turn', async () => {
    const services = await startServices({ samples: ['notices'] })
    // All rounds share one service, and each must add one effect: after the kill at step 3 there
    // are three. The loop ends with the first step number the process never reaches, so it needs
    // no count of steps beforehand.
    for (let fatalStep = 1, isPastTheEnd = false; !isPastTheEnd; fatalStep++) {
      const given = await aNewAttempt(services, name)
      isPastTheEnd = await survives(given, fatalStep)
      await attempt(given)
      expect(services.effects(effect), `killed at step ${fatalStep}`).toHaveLength(fatalStep)
    }
    // Some of the killed attempts had got through already, or nothing was put to the test.
    const asked = services.requests(request).length + (lookup ? services.requests(lookup).length : 0)
    // With n rounds, the runs in this process account for n requests, and the last child, which
    // wasn't killed, for one more. Only a higher number shows that a killed process had already
    // asked.
    expect(asked).toBeGreaterThan(services.effects(effect).length + 1)
  }, 120_000)

  test.each([
    ['the request is lost', faults.dropRequest],
    ['the answer is lost', faults.loseAnswer],
  ])('when %s', async (_, fault) => {
    const services = await startServices({ samples: ['notices'] })
    const given = await aNewAttempt(services, name)
    // The fault is spent on the first run, which must fail visibly; the second run meets a service
    // without it.
    services.faults.next(request, fault())
    await expect(attempt(given)).rejects.toThrow()
    await attempt(given)
    expect(services.effects(effect)).toHaveLength(1)
  })

  test('when the server answers twice', async () => {
    const services = await startServices({ samples: ['notices'] })
    services.faults.next(request, faults.answerTwice())
    await attempt(await aNewAttempt(services, name))
    expect(services.effects(effect)).toHaveLength(1)
  })
})
