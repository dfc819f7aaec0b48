/*
 * Checks two kinds of tools from the model's call to the text in the conversation: a local MCP
 * server and the directory of databases. The server is a small Node script put where Python would
 * be. It answers JSON-RPC lines on its standard input, gives an empty result for methods it
 * doesn't know, and stays silent on messages without an id.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { faults, steps } from '../../tests/support/services.ts'
import { aWorkbench, hasEnded } from './workbench.fixture.ts'

/** Stands in for the user's Python. */
const mcpServer = `#!${process.execPath}
const results = {
  initialize: ({ protocolVersion }) => ({ protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'local', version: '1' } }),
  'tools/list': () => ({ tools: [{ name: 'sequence_statistics', inputSchema: { type: 'object' } }] }),
  'tools/call': call => ({ content: [{ type: 'text', text: call.arguments.sequence.length + ' residues' }] }),
}
require('node:readline').createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method]?.(params) ?? {} }))
})`

test('an MCP server that was set through the dialog’s channel answers in a new session', async () => {
  const { ask, act, write, until, services, folder, finishTask } = await aWorkbench()
  await finishTask('你好')
  const [python, repository] = [join(folder, 'python.cjs'), join(folder, 'repository')]
  await mkdir(join(repository, 'services/local_mcp'), { recursive: true })
  // An empty module is enough, because the script that runs in Python's place never opens it.
  await writeFile(join(repository, 'services/local_mcp/__main__.py'), '')
  // It has to be executable, since its first line names the Node binary that runs it.
  await writeFile(python, mcpServer, { mode: 0o755 })
  expect(await ask('vrd:mcp-config-update', { enabled: true, python, repository })).toMatchObject({ ok: true })

  // The server was configured after the first session had begun, so a new one is opened to use it.
  await act('sessionNew', {})
  services.model.next([steps.call('mcp__virelo_local__sequence_statistics', { sequence: 'MASKG' })])
  services.model.next([steps.say('好')])
  await write('统计这条序列')
  const { state } = await until(hasEnded)
  // MASKG has five letters, and the server answers with the length of the sequence.
  expect(JSON.stringify(state?.items.find(({ type }) => type === 'mcpToolCall'))).toContain('5 residues')
})

test('the agent finds a database in the directory, and again in its copy while the service is down', async () => {
  const { act, write, until, services } = await aWorkbench()
  for (const isDown of [false, true]) {
    // The first round succeeds and leaves a copy; the second gets a 503 and must find the same
    // link.
    if (isDown) services.faults.next(/journal-directory/, faults.answerWith(503))
    await act('sessionNew', {})
    await write('找一个查蛋白结构的数据库')
    const { state } = await until(hasEnded)
    expect(state?.items.findLast(({ type }) => type === 'agentMessage')?.text).toContain('(https://www.rcsb.org/)')
  }
  // Two requests for two rounds show that the second round did ask the service before it fell back
  // on the copy.
  expect(services.requests(/journal-directory/)).toHaveLength(2)
})
