/*
 * Drives the desktop application through tasks whose answers depend on tools: a local MCP server
 * run from a script written to disk, and a journal directory reached over HTTP. The model's
 * replies are queued before the task that uses them starts, and tool results are checked by what
 * the application sends back to the model. The restart divides the test: after it the same
 * question must bring the same link although the directory answers 503.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aScientist, startAnotherTask, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { faults, steps } from '../support/services.ts'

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

test('a local MCP server answers in a new session, and the directory outlasts a restart and its service', {
  timeout: 240_000,
}, async () => {
  const { journey, folder } = await aScientist()
  const { services } = journey
  const question = '找一个查蛋白结构的数据库'
  // A function, so that each use reads `journey.page` anew instead of holding on to the page from
  // before the restart.
  const database = () => journey.page.locator('.vrd-turn [href="https://www.rcsb.org/"]').first()
  await startTask(journey, folder, question)
  await database().waitFor()
  await untilTurnsEnded(journey, 1)

  const python = join(folder, 'python.cjs')
  const repository = join(folder, 'repository')
  await mkdir(join(repository, 'services/local_mcp'), { recursive: true })
  await writeFile(join(repository, 'services/local_mcp/__main__.py'), '')
  // The shebang names the running Node, so the file needs the execute bits, and `.cjs` makes Node
  // accept its `require`.
  await writeFile(python, mcpServer, { mode: 0o755 })
  const settings = { enabled: true, python, repository }
  expect(await journey.page.evaluate(it => window.desktop.updateMcpConfig(it), settings)).toMatchObject({ ok: true })
  // The first reply calls the tool and the second closes the turn. 'MASKG' has five letters, so
  // the server returns '5 residues', which must turn up in a request to the model.
  services.model.next([steps.call('mcp__virelo_local__sequence_statistics', { sequence: 'MASKG' })])
  services.model.next([steps.say('好')])
  await startAnotherTask(journey, '统计这条序列')
  await untilTurnsEnded(journey, 1)
  expect(JSON.stringify(services.requests('POST /api/model/v1/responses').map(sent => sent.json()))).toContain(
    '5 residues',
  )
  await journey.picture('mcp')

  await journey.restart()
  services.faults.next(/journal-directory/, faults.answerWith(503))
  await startAnotherTask(journey, question)
  await database().waitFor()
  await untilTurnsEnded(journey, 1)
  // Counts both halves of the test together; one more request, such as a retry after the 503,
  // would fail here.
  expect(services.requests(/journal-directory/)).toHaveLength(2)
  await journey.picture('directory')
})
