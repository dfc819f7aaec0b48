import { chmod, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '../../../lib/pure/clock.ts'
import { aHost } from '../host.fixture.ts'
import { startConfiguredHost } from './configured-host.ts'
import { MobileControlHost } from './mobile-control-host.ts'
import type { MobileControlCommand } from './phone-commands.ts'

const patience = { timeout: 20_000, interval: 10 }

async function aFolderHost() {
  const parts = await aHost()
  const { manager, workspace, scope, clock, request, posted, homeRoot } = parts
  const claims: object[] = []
  const dependencies = { sessionManager: manager, remoteWorkspace: workspace, scope, clock, isLive: () => true }
  const startHost = () =>
    MobileControlHost.start({
      ...dependencies,
      journalPath: join(homeRoot, 'tasks.json'),
      transport: async (path, body) => (path === '/host/claim' ? { ...claims.shift() } : request(path, body)),
    })
  let host = await startHost()
  onTestFinished(() => host.close())

  async function restart() {
    await host.close()
    host = await startHost()
  }

  function command({ command_id = newId(), ...given }: Partial<MobileControlCommand>) {
    const before = posted(command_id).length
    claims.push({ command: { command_id, task_id: 'task', node_id: 'node', workspace: scope.workspace, ...given } })
    return vi.waitUntil(() => posted(command_id)[before], patience)
  }
  return { ...parts, claims, command, restart }
}

test('a start runs once, and its task is found again although the host ended in the middle', async () => {
  const { command, restart, claims, runtime, posted, turnsStarted, scope } = await aFolderHost()
  const start = { command_id: 'first', task_id: 'task', kind: 'start', text: '开始' } as const
  const held = runtime.holdNextAnswer('turn/start')
  claims.push({ command: { ...start, node_id: 'node', workspace: scope.workspace } })
  await held.arrived
  await restart()
  held.release()

  await expect.poll(() => posted('/first'), patience).toEqual([{ status: 'uncertain' }])
  expect(await command(start)).toEqual({ status: 'uncertain' })
  await expect.poll(() => posted('/tasks/task').at(-1), patience).toMatchObject({ items: [{ text: '开始' }] })
  expect(await command({ kind: 'stop' })).toMatchObject({ status: 'accepted' })
  expect(turnsStarted()).toBe(1)
  expect(runtime.requests('turn/interrupt').length).toBe(1)
})

test('a command reaches only an idle session of its own folder, and never over a draft', async () => {
  const { command, runtime, folder, projectId, addSession, act, turnsStarted } = await aFolderHost()
  const outside = runtime.addThread({ projectId, cwd: dirname(folder) }).id
  const drafted = addSession('有草稿')
  await act('sessionOpen', { id: drafted, projectId })
  await act('draft', { sessionId: drafted, text: '还没写完' })
  const free = addSession('空闲')
  const outcomes: [Partial<MobileControlCommand>, string | undefined][] = [
    [{ kind: 'start', workspace: dirname(folder) }, 'MOBILE_CONTROL_TARGET_MISMATCH'],
    [{}, '该任务不属于此 VRD 实例'],
    [{ session_id: outside }, 'VRD 会话尚未准备完成'],
    [{ session_id: drafted }, '电脑上的草稿或待发送消息已保留，请先在电脑上处理。'],
    [{ session_id: free }, undefined],
    [{ session_id: free }, '请等待当前轮次结束'],
  ]
  for (const [change, message] of outcomes) {
    expect((await command({ kind: 'continue', text: '继续', task_id: newId(), ...change })).message).toBe(message)
  }
  expect(turnsStarted()).toBe(1)
  expect((await act('snapshot', {})).sessionId).toBe(free)
})

test("the folder's sessions are listed page by page, and one that is looked at is published once", async () => {
  const { runtime, folder, projectId, addSession, claims, posted, world } = await aFolderHost()
  await expect.poll(() => posted('/host/catalog'), patience).toHaveLength(1)
  const [session_id] = Array.from({ length: 101 }, (_, index) => addSession(`会话 ${index}`))
  runtime.addThread({ projectId, cwd: dirname(folder) })
  claims.push({ inspect_task: { task_id: 'seen', session_id, sequence: 7 } })
  world.now += 10_000

  await expect.poll(() => posted('/host/catalog'), patience).toHaveLength(3)
  const pages = posted('/host/catalog').slice(1)
  expect(pages).toMatchObject([false, true].map((complete, page) => ({ generation: 2, page, complete })))
  const items = pages.flatMap(page => page.items as object[])
  expect(items).toHaveLength(101)
  expect(items).toContainEqual(expect.objectContaining({ session_id, task_id: 'seen', title: '会话 0' }))
  expect(posted('/tasks/seen')).toMatchObject([{ session_id, status: 'completed', sequence: 8 }])
})

test('a configuration file must be private and name the relay on this computer', async () => {
  const { manager, workspace, clock, homeRoot, folder } = await aHost()
  const path = join(homeRoot, 'mobile.json')
  const good = { relay_url: 'http://127.0.0.1:8788', workspace: folder, node_id: 'n', host_token: 't'.repeat(32) }
  async function start(change: object, mode = 0o600) {
    await writeFile(path, JSON.stringify({ ...good, ...change }))
    await chmod(path, mode)
    return startConfiguredHost(path, { sessionManager: manager, remoteWorkspace: workspace, clock })
  }
  await expect(start({}, 0o644)).rejects.toThrow('MOBILE_CONTROL_CONFIG_MUST_BE_PRIVATE')
  const urls = ['http://127.0.0.1:8789', `${good.relay_url}/a`, `${good.relay_url}?a`, 'http://me@127.0.0.1:8788']
  const flaws = [...urls.map(relay_url => ({ relay_url })), { workspace: 'cells' }, { host_token: 't'.repeat(31) }]
  for (const flaw of flaws) await expect(start(flaw)).rejects.toThrow('MOBILE_CONTROL_INVALID_CONFIG')

  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({}))
  onTestFinished(() => fetch.mockRestore())
  await (await start({})).close()
  const headers = { Authorization: `Bearer ${good.host_token}` }
  expect(fetch.mock.calls).toMatchObject([[`${good.relay_url}/host/claim`, { headers, redirect: 'manual' }]])
  expect(JSON.parse(await readFile(join(homeRoot, 'vrd-journal.json'), 'utf8'))).toEqual({ tasks: {}, commands: {} })
})
