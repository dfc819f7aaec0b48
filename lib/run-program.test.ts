/*
 * Runs real shell commands to pin down which ends reject and that no started process outlives its
 * run.
 */
import { expect, test } from 'vitest'
import { processesNaming } from '../tests/support/machine/processes.ts'
import { newId } from './pure/clock.ts'
import { runProgram } from './run-program.ts'

// `yes` prints without end, so only the default output limit ends it before the minute is over.
test.each([
  ['echo reason >&2; exit 3', /ended with 3: reason/],
  ['yes', /printed too much/],
])('`%s` fails', async (script, reason) => {
  await expect(runProgram('sh', ['-c', script], { timeoutMs: 60_000 })).rejects.toThrow(reason)
})

test('a program that does not exist fails', async () => {
  await expect(runProgram('/no/such/program', [], { timeoutMs: 60_000 })).rejects.toThrow('ENOENT')
})

test('what a program has started ends with it, whether it finishes or takes too long', async () => {
  const mark = newId()
  // The mark is an extra argument of the inner shell, which makes its command line findable. The
  // `:` keeps a shell from replacing itself with `sleep`, which would lose the mark.
  const child = `sh -c 'sleep 1000; :' ${mark}`
  // The background child holds the output pipe open, so the run could not return for 1000 seconds
  // if the group weren't killed when the outer shell exits.
  expect(await runProgram('sh', ['-c', `${child} & echo done`], { timeoutMs: 60_000 })).toBe('done\n')
  await expect(runProgram('sh', ['-c', `${child}; :`], { timeoutMs: 100 })).rejects.toThrow('took too long')
  expect(await processesNaming(mark)).toEqual([])
})
