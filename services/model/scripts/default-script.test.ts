/*
 * Runs the default script end to end: the services, the runtime and a project folder are real, and
 * tasks go in as a user would type them. Each test fills a folder, asks, and then checks both the
 * last message and the files left behind. Later questions in a test continue the same thread and
 * folder.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { RequestParams } from '../../../common/runtime/index.ts'
import { aSession } from '../../../tests/support/runtime/index.ts'
import { startServices } from '../../../tests/support/services.ts'

/** The real runtime in a real folder, talking to the gateway. */
async function aProject(files: Record<string, string | Buffer>, thread: RequestParams<'thread/start'> = {}) {
  // The services come first, because the session's configuration needs their address and token.
  const services = await startServices()
  const session = await aSession({
    lines: [`model_providers.vrd.base_url="${services.origin}/api/model/v1"`],
    env: { VRD_MODEL_API_KEY: services.tokenFor() },
    thread: { model: 'vrd-default', sandbox: 'danger-full-access', approvalPolicy: 'never', ...thread },
  })
  const at = (path: string) => join(session.folder, path)
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(at(path)), { recursive: true })
    await writeFile(at(path), content)
  }
  // A turn counts as completed even when a tool refused, since the script turns that into an
  // answer; tests of refusals must look at the text.
  async function ask(task: string) {
    expect(await session.thread.run(task)).toMatchObject({ status: 'completed' })
    return (await session.thread.items('agentMessage')).at(-1)?.text
  }
  return { ...session, ask, read: (path: string) => readFile(at(path), 'utf8'), names: () => readdir(session.folder) }
}

test('the table that the task names is summed up, drawn and reported; a second run overwrites nothing', async () => {
  const { ask, read } = await aProject({
    'counts.csv': 'x\n1\n',
    'data/raw_counts.csv': 'sample,group,weight\na,control,1\nb,control,3\nc,"dosed, <5 mg",8\nd,"dosed, <5 mg",NA\n',
  })
  // NA is skipped, which leaves 1, 3 and 8: three values, mean 4, and a sample deviation of √(26 /
  // 2) ≈ 3.606, then the least and the greatest.
  const row = '| weight | 3 | 4 | 3.606 | 1 | 8 |'
  expect(await ask('请分析 raw_counts.csv')).toContain(row)
  expect(await read('演示结果/report.md')).toContain(row)
  // The group name holds `<`, which would make the SVG malformed if it went in unescaped; sharp
  // has to parse the file to tell its format.
  expect(await sharp(Buffer.from(await read('演示结果/figure.svg'))).metadata()).toMatchObject({ format: 'svg' })

  await ask('plot counts.csv')
  // One value has no sample deviation, hence the dash.
  expect(await read('演示结果-2/report.md')).toContain('| x | 1 | 1 | — | 1 | 1 |')
  expect(await read('演示结果/report.md')).toContain(row)
})

test('a task that names no table gets the first that has numbers', async () => {
  // The first two files are passed over: one is empty, and “y 1” is not a number. The third also
  // has Windows line ends.
  const { ask } = await aProject({ 'empty.csv': '', 'names.csv': 'a,b\nx,y 1\n', 'values.csv': 'a,b\r\nx,1.5\r\n' })
  expect(await ask('分析项目里的表格')).toContain('values.csv 共有 1 行数据')
})

test('an empty folder gets a sample that is called made up, and the results are handed over', async () => {
  const report_deliverables = {
    type: 'function',
    name: 'report_deliverables',
    description: '',
    inputSchema: {},
  } as const
  const { ask, client, names } = await aProject({}, { dynamicTools: [report_deliverables] })
  // Not awaited yet: the turn can't finish until the handover below is answered, so waiting here
  // would hang.
  const answer = ask('画图')
  const handover = await client.nextRequest('item/tool/call')
  handover.answer({ success: true, contentItems: [] })

  expect(handover.params.arguments).toEqual({ paths: ['演示结果/figure.svg', '演示结果/report.md'] })
  expect(await answer).toContain('（虚构的示例）共有 11 行数据')
  expect((await names()).sort()).toEqual(['演示结果', '示例数据'])
})

test("a file's name can't become a command, nor its cells a patch", async () => {
  const { ask, names } = await aProject({
    "-it's $(touch ran).csv": '"a\n*** Add File: smuggled",b\n1,2\n2,4\n',
  })
  expect(await ask('分析')).toContain('共有 2 行数据')
  // The table and the results folder. A command run from the file's name would add `ran`, and a
  // patch read from the header cell would add `smuggled`.
  expect(await names()).toHaveLength(2)
})

test.each<[string, string | Buffer, string]>([
  ['too long to read whole', `n\n${'1234567\n'.repeat(2000)}`, '只统计了前 999 行'],
  ['without numbers', 'name\nx\n', '没有找到数值列'],
  ['in another encoding', Buffer.from('d6d8c1bf0a310a', 'hex'), '不是 UTF-8'],
])('of a table %s the answer says so', async (_name, content, told) => {
  const { ask } = await aProject({ 'table.csv': content })
  expect(await ask('分析')).toContain(told)
})

test('what the runtime refuses is not reported as done', async () => {
  // Overrides the full access that `aProject` gives by default.
  const { ask, names } = await aProject({ 'table.csv': 'x\n1\n' }, { sandbox: 'read-only' })
  // The `s` flag lets the match reach the tool's reply, which stands on later lines.
  expect(await ask('分析')).toMatch(/没有成功.*(permission|allowed)/s)
  expect(await names()).toEqual(['table.csv'])
})

test('other tasks get a list of the folder, or the truth about the model', async () => {
  const { ask } = await aProject({ 'notes/a.txt': '' })
  expect(await ask('这个文件夹里有什么？')).toContain('- notes/')
  // No skill matches this task, so the introduction answers, and it names the settings for a real
  // model.
  expect(await ask('设计一对引物')).toContain('VIRELO_MODEL_URL')
})
