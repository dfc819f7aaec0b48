/*
 * Runs the bundled program as a real child process and checks what it prints, serves and tells its
 * parent. One bundle serves both tests, and each run forks it with a temporary data folder. The
 * child sends its origin as a message, after which the tests talk to it over HTTP and watch its
 * collected output.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { bundleProgram } from '../tests/support/machine/programs.ts'
import { traceHeaders } from '../tests/support/services.ts'
import { temporaryFolder } from '../tests/support/temporary-folder.ts'

let program: string
beforeAll(async () => {
  program = await bundleProgram('services/main.ts')
})

/**
 * The given `env` replaces the parent's environment, so a trial password set on the developer's
 * machine doesn't reach the child.
 */
async function run(port: string, env: NodeJS.ProcessEnv = {}) {
  const child = fork(program, ['--port', port, '--data', await temporaryFolder()], { silent: true, execArgv: [], env })
  let printed = ''
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', text => (printed += text))
  onTestFinished(() => void child.kill())
  const ready = async (): Promise<string> => (await once(child, 'message'))[0].origin
  return { child, ready, printed: () => printed }
}

function post(url: string, body: object) {
  const headers = { ...traceHeaders(), 'content-type': 'application/json' }
  return fetch(url, { method: 'POST', headers, body: JSON.stringify(body) })
}

test('the program tells where it is, shows codes in its console and on its page, and ends with its parent', async () => {
  const { child, ready, printed } = await run('0')
  const origin = await ready()
  await post(`${origin}/api/auth/send-sms`, { phone: '13712345678' })
  await post(`${origin}/api/auth/send-sms`, { '<script>': 1 })
  // The output comes through a pipe and may arrive after the HTTP reply, hence the poll.
  await expect.poll(printed).toMatch(/13712345678.* \d{6}\n/)
  expect(printed()).toContain('13800000000, password virelo-trial')

  const page = await (await fetch(`${origin}/developers`)).text()
  // The code is the last six characters printed, so this holds only while nothing is printed after
  // the text message.
  expect(page).toContain(`<samp>${printed().trim().slice(-6)}</samp>`)
  expect(page).toContain('body.&#60;script&#62; is not known')

  // Closing the channel looks to the child like the loss of its parent. It must exit with code 0,
  // not by a signal.
  child.disconnect()
  expect(await once(child, 'exit')).toEqual([0, null])
})

test('a chosen trial password works and is not printed; a second program says that the port is taken', async () => {
  const first = await run('0', { VIRELO_TRIAL_PASSWORD: 'chosen-by-me' })
  const origin = await first.ready()
  expect((await post(`${origin}/api/auth/login`, { phone: '13800000000', password: 'chosen-by-me' })).status).toBe(200)
  // Without this wait, the next check could pass merely because the line with the password hadn't
  // arrived yet.
  await expect.poll(first.printed).toContain('Trial account')
  expect(first.printed()).not.toContain('chosen-by-me')

  const { port } = new URL(origin)
  const second = await run(port)
  await expect.poll(second.printed, { timeout: 20_000 }).toContain(`port ${port} is in use`)
})
