/*
 * These tests run `Power` on fake timers and record what it tells, with its `exit` callback in the
 * same list. A sleep may be noticed by the clock, by the system or by both, and must be heard as
 * one suspend and one resume.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Power } from './power.ts'

function aMachine() {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const heard: string[] = []
  const power = new Power(() => heard.push('exit'))
  for (const name of ['suspend', 'resume', 'shutdown'] as const) power.events.on(name, () => heard.push(name))
  // Moves the clock without running a timer, so the next tick finds itself an hour late.
  const sleepAnHour = () => vi.setSystemTime(Date.now() + 3_600_000)
  // Two minutes hold 24 ticks of five seconds, none of them late unless the clock was moved
  // before.
  const work = () => vi.advanceTimersByTime(120_000)
  return { power, heard, sleepAnHour, work }
}

test.each([
  ['nothing', ['sleep', 'work']],
  ['both ends, before the clock is looked at', ['suspend', 'sleep', 'resume', 'work']],
  ['the waking after the clock has shown it', ['suspend', 'sleep', 'work', 'resume', 'work']],
] as const)('a sleep is told once when the system announces %s', (_name, steps) => {
  const { power, heard, sleepAnHour, work } = aMachine()
  work()
  for (const step of steps) {
    if (step === 'sleep') sleepAnHour()
    else if (step === 'work') work()
    else power.tell(step)
  }
  expect(heard).toEqual(['suspend', 'resume'])
})

test.each([
  [false, ['shutdown', 'exit']],
  [true, ['shutdown']],
])('a shutdown that is told twice is heard once (prevented: %s)', (prevented, expected) => {
  const { power, heard } = aMachine()
  power.events.on('shutdown', event => prevented && event.preventDefault())
  power.tell('shutdown')
  // Has no effect even when the first was prevented, because `Power` remembers that a shutdown was
  // told.
  power.tell('shutdown')
  expect(heard).toEqual(expected)
})
