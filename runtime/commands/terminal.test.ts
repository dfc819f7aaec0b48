/*
 * Runs real bash commands through `Terminal` and checks their output, their ending and what is
 * left once they are stopped. Each command gets a mark of its own, so stopping one doesn't match
 * the processes of another. Where output is compared, the test first waits for the end, since
 * `takeOutput` empties the buffer and an early call would see only part of it.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { newId } from '../../lib/pure/clock.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { inShell } from './processes/shell-process.ts'
import { aSleeper } from './sleeper.fixture.ts'
import { Terminal } from './terminal.ts'

/**
 * `wait` returns quietly when this time is up, so only the expectations after it reveal a command
 * that still runs.
 */
const forever = 60_000
const never = new AbortController().signal

async function aTerminal(command: string, { tty = false } = {}) {
  const terminal = new Terminal({ processId: 'p1', threadId: 't', command, cwd: '/', confinedTo: undefined }, newId())
  // Registered before the start, so that whatever a failing start or expectation leaves is still
  // ended by its mark.
  onTestFinished(async () => void (await terminal.stop()))
  await terminal.start({ argv: inShell(command), cwd: '/', env: { PATH: '/usr/bin:/bin' }, tty })
  return terminal
}

// The killed shell gives 128 + 9 = 137. The background `sleep` keeps the pipe open, so that exit
// is reported only after the grace period for trailing output.
test.each([
  ['keeps both streams in order', 'echo 1; echo 2 >&2; echo 3; exit 7', '1\n2\n3\n', 7],
  ['can write to the streams by name', 'echo 1 > /dev/stdout; echo 2 > /dev/stderr', '1\n2\n', 0],
  ['gets an empty input', 'cat; echo end', 'end\n', 0],
  ['may pause within a character', String.raw`printf '\xe7\xbb'; sleep 0.05; printf '\x86\xe8\x83\x9e'`, '细胞', 0],
  ['reports a signal as a shell does', 'kill -KILL $$', '', 137],
  ['ends though its child holds the output open', 'sleep 600 & echo left', 'left\n', 0],
])('a command %s', async (_, command, output, exitCode) => {
  const terminal = await aTerminal(command)
  await terminal.wait(forever, never)
  expect(terminal.takeOutput()).toBe(output)
  expect(terminal.ending).toEqual({ exitCode, cause: 'exited' })
})

// The single `a` makes both cuts fall inside a surrogate pair: after it, 16,383 units of the head
// remain for characters of two units each, and `z` does the same to the tail. Of 1,000,002 units,
// 934,466 count as omitted.
test('long output keeps its beginning and its end, and no half character', async () => {
  const terminal = await aTerminal(`printf a; yes 🧬 | head -n 500000 | tr -d '\\n'; printf z`)
  await terminal.wait(forever, never)
  const output = terminal.takeOutput()
  expect(output).toMatch(/^a🧬+\n\[… \d+ characters omitted …\]\n🧬+z$/u)
  expect(output.length).toBeLessThan(70_000)
})

test('a terminal gives plain text', async () => {
  const terminal = await aTerminal(String.raw`test -t 0 && printf '\e[31mred\e[0m\n'`, { tty: true })
  await terminal.wait(forever, never)
  expect(terminal.takeOutput()).toBe('red\n')
})

test('a terminal loses none of its last lines to a slow reader', async () => {
  const terminal = await aTerminal('seq 3000', { tty: true })
  // Blocks the whole thread for 5 ms per piece, so the program can exit while its last lines are
  // still in the terminal.
  terminal.show(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 5))
  await terminal.wait(forever, never)
  expect(terminal.takeOutput()).toMatch(/\n2999\n3000\n$/)
})

test('more input than a terminal holds waits for its reader', async () => {
  const go = join(await temporaryFolder(), 'go')
  const terminal = await aTerminal(`until test -e ${go}; do sleep 0.02; done; echo "lines: $(wc -l)"`, { tty: true })
  // Must return before the reader starts, because the next line creates the file that the command
  // waits for. The final Ctrl-D, at the start of a line, ends the input for `wc`.
  terminal.write(`${'ACGTACGTAC\n'.repeat(10_000)}\u0004`)
  await writeFile(go, '')
  await terminal.wait(forever, never)
  expect(terminal.takeOutput()).toContain('lines: 10000\n')
})

test('a command inherits nothing of an open terminal', async () => {
  await aTerminal('cat', { tty: true })
  for (const tty of [false, true]) {
    const terminal = await aTerminal('ls -l /proc/self/fd/', { tty })
    await terminal.wait(forever, never)
    const descriptors = terminal.takeOutput()
    expect(descriptors).toContain('1 ->')
    expect(descriptors).not.toContain('ptmx')
  }
})

// The trailing `:` keeps bash from replacing itself with the sleeper, which thus stays a child.
// `env -i` removes the mark, leaving only parent and session to find it by.
test.each([
  ['a child', 'SLEEP; :'],
  ['a child that ignores the polite signal', 'trap "" TERM HUP; SLEEP; :'],
  ['a daemon in a session of its own', '(setsid nohup SLEEP &); sleep 600'],
  ['an orphan without environment', '(env -i SLEEP &); sleep 600'],
  ['a stubborn child without environment in a session of its own', `env -i setsid sh -c 'trap "" TERM; SLEEP'; :`],
  ['what an ended command left behind', '(setsid SLEEP &)'],
])('stopping ends %s, and nothing else', async (_, script) => {
  const own = aSleeper()
  const other = aSleeper()
  await aTerminal(other.command)
  const terminal = await aTerminal(script.replace('SLEEP', own.command))
  // Both sleepers must be running first, or a count of 0 after the stop would prove nothing.
  await expect.poll(() => [own.count(), other.count()], { timeout: 15_000 }).toEqual([1, 1])
  expect(await terminal.stop()).toBe(true)
  expect(own.count()).toBe(0)
  expect(other.count()).toBe(1)
})
