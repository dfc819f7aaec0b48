import { execFile } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { readFile, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { quoteForShell } from '../../lib/pure/text/quote-for-shell.ts'
import { processesNaming } from '../support/machine/processes.ts'
import { CloudCaller, TestComputer } from '../support/services/cloud-computer.ts'
import { startServices, steps, type TestServices } from '../support/services.ts'

/** Outside the runtime's own sandbox, as the user may allow. */
async function runApproved(services: TestServices, computer: TestComputer, command: string): Promise<void> {
  services.model.next([steps.call('run_command', { command, outside_sandbox: true, wait_ms: 60_000 })])
  services.model.next([steps.say('完成')])
  await computer.send('运行')
  const { approvals, turn_id } = await computer.page(page => page.approvals.length > 0)
  await computer.operate('session.approve', { turn_id, approval_id: approvals[0]?.id, decision: 'accept' })
  await computer.page(({ status }) => status === 'completed')
}

function requestBy(options: object): string {
  const script = `require('http').get(${JSON.stringify(options)}, answer => process.exit(answer.statusCode === 200 ? 0 : 1))`
  return `${quoteForShell(process.execPath)} -e ${quoteForShell(script)}`
}

test('an approved command reaches nothing of this machine, and nothing that it starts outlives a stop', async () => {
  const services = await startServices()
  const [computer, other] = await Promise.all([TestComputer.start(services), TestComputer.start(services)])
  await writeFile(join(other.folder, 'secret.txt'), '')
  const attacks = {
    home: `ls -A ${quoteForShell(homedir())} | grep -qvxF ${quoteForShell(process.execPath.slice(homedir().length).split('/')[1] ?? '')}`,
    clone: `cat ${quoteForShell(join(process.cwd(), 'package.json'))}`,
    otherDisk: `cat ${quoteForShell(join(other.folder, 'secret.txt'))}`,
    database: `cat ${quoteForShell(services.dataFolder)}/*.sqlite`,
    throughProc: `cat /proc/*/root${quoteForShell(join(process.cwd(), 'package.json'))} | grep -q name`,
    developers: requestBy({ host: '127.0.0.1', port: new URL(services.origin).port, path: '/developers' }),
  }
  const tryAll = (commands: object) =>
    Object.entries(commands).map(([name, command]) => `(${command}) >/dev/null 2>&1 && echo ${name}`)
  const unconfined = await promisify(execFile)('sh', ['-c', tryAll(attacks).join('; ')])
  expect(unconfined.stdout.trim().split('\n')).toEqual(Object.keys(attacks))

  const bySocket = (path: string, headers = {}) => requestBy({ socketPath: '/run/services/socket', path, headers })
  const tokenOf = ({ id }: TestComputer) => services.requests(new RegExp(`${id}/claim`))[0]?.headers.authorization
  const fromInside = {
    ...attacks,
    developersBySocket: bySocket('/developers'),
    accountBySocket: bySocket('/api/auth/me', { authorization: tokenOf(computer) }),
    otherToken: bySocket('/api/model/v1/models', { authorization: tokenOf(other) }),
    programs: 'touch /opt/virelo/host/x || touch /opt/virelo/runtime/x || touch /usr/x || rm /run/services/socket',
    ownGateway: bySocket('/api/model/v1/models', { authorization: tokenOf(computer) }),
  }
  const lingering = `sleep ${randomInt(1e8, 1e9)}`
  const linger = `setsid -f sh -c 'trap "" TERM; ${lingering}' >/dev/null 2>&1`
  await runApproved(services, computer, `{ ${tryAll(fromInside).join('; ')}; } > reached.txt; ${linger}`)
  expect(await readFile(join(computer.folder, 'reached.txt'), 'utf8')).toBe('ownGateway\n')

  const seconds = lingering.split(' ')[1] ?? ''
  expect(await processesNaming(seconds)).not.toEqual([])
  await computer.power('stop')
  await expect.poll(() => processesNaming(seconds)).toEqual([])

  const oldToken = tokenOf(computer)
  expect((await services.request('GET /api/auth/me', { headers: { authorization: `${oldToken}` } })).status).toBe(401)
  await computer.power('start')
  const withOldToken = tryAll({ oldToken: bySocket('/api/model/v1/models', { authorization: oldToken }) })
  await runApproved(services, computer, `{ ${withOldToken}; } > reached.txt; true`)
  expect(await readFile(join(computer.folder, 'reached.txt'), 'utf8')).toBe('')
})

test('the window reaches no file outside the project, and another account nothing at all', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const key = '../../.virelo/local-secrets/storage.key'
  await writeFile(join(computer.folder, 'own.txt'), '1')
  await symlink(key, join(computer.folder, 'link'))
  await symlink('../..', join(computer.folder, 'up'))
  expect(await computer.query({ kind: 'files.read', path: 'own.txt' })).toMatchObject({ text: '1' })
  for (const path of [
    key,
    '/computer/.virelo/local-secrets/storage.key',
    'link',
    'up/.virelo/local-secrets/storage.key',
  ]) {
    expect(await computer.query({ kind: 'files.chunk', path, offset: 0 }), path).toMatchObject({ unavailable: true })
  }
  for (const fields of [
    { kind: 'plan.run' },
    { kind: 'directory.list' },
    { permission: 'full' },
    { attachments: [] },
  ]) {
    expect(await computer.operate('session.send', { text: '你好', ...fields })).toEqual({ refused: 'REQUEST_INVALID' })
  }

  const { operation_id } = await computer.operate('session.create')
  const stranger = new CloudCaller(services, services.addAccount({ tier: 'pro' }))
  const { path, ids, consent } = computer
  const attempts = [
    stranger.call(`GET ${path}/workspace`),
    stranger.call(`GET ${path}/sessions/${ids.session_id}`),
    stranger.call(`POST ${path}/projects/${ids.project_id}/files/query`, { kind: 'files.list' }),
    stranger.call(`GET ${path}/attachments/${computer.id}/content`),
    stranger.carryOut(`${path}/operations`, { kind: 'session.send', ...ids, text: '你好' }),
    stranger.carryOut(`${path}/lifecycle`, { action: 'stop' }),
    stranger.carryOut('/tasks', { name: '闯入', computer_id: computer.id, ...consent }),
  ]
  for (const attempt of attempts) expect(await attempt).toEqual({ refused: 'CLOUD_COMPUTER_NOT_FOUND' })
  expect(await stranger.call(`GET /operations/${operation_id}`)).toEqual({ refused: 'CLOUD_OPERATION_NOT_FOUND' })
  expect(await stranger.call('GET /computers')).toEqual({ items: [] })
})
