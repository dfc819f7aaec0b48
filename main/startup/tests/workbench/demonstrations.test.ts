/*
 * Runs the built-in scripted model through a whole signed-in desktop and checks the last thing the
 * agent says. These tests set no script of their own, so the wording of each prompt decides what
 * the model does. A test writes a message, waits for a view that shows what it needs, replies
 * where the model is waiting for something, and then waits for the turn to end.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { WorkbenchView } from '../../../../common/workbench/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { aWorkbench, hasEnded } from './workbench.fixture.ts'

/**
 * Items of other types that come after the message are passed over, so a later tool call doesn't
 * hide the answer.
 */
const lastAnswer = ({ state }: WorkbenchView) => state?.items.findLast(({ type }) => type === 'agentMessage')?.text

test('the scripted model asks its question and takes up the answer', async () => {
  const { act, write, until } = await aWorkbench()
  await write('问我一个问题')
  // A length of 0 is falsy, so this waits for the question to appear and returns the very view
  // that holds its key.
  const { sessionId, state } = await until(({ state }) => Object.keys(state?.interactions?.hitl ?? {}).length)
  const [key = ''] = Object.keys(state?.interactions?.hitl ?? {})
  await act('hitl', { sessionId: sessionId ?? '', action: { key, operation: 'submit', answers: ['TPM'] } })
  expect(lastAnswer(await until(hasEnded))).toContain('“TPM”。它校正了基因长度')
})

test.each([
  ['accept', '命令已运行'],
  ['decline', '没有成功'],
] as const)('its approval, answered with %s, ends in “%s”', async (decision, told) => {
  const { act, write, until } = await aWorkbench()
  await write('运行一条需要我批准的命令')
  const { sessionId, state } = await until(({ state }) => state?.approvals.length)
  await act('approve', { sessionId: sessionId ?? '', input: { id: state?.approvals[0]?.id ?? '', decision } })
  expect(lastAnswer(await until(hasEnded))).toContain(told)
})

test('it searches the shelf and cites what it has read', async () => {
  const { write, until } = await aWorkbench({ samples: ['web'] })
  await write('联网搜索 RNA-seq 的标准化方法')
  // The s flag lets the dots run across line breaks: a link must open the answer, and a list line
  // further down must mention the demonstration material.
  expect(lastAnswer(await until(hasEnded))).toMatch(/^\[RNA-seq 计数的标准化.*\n- .*演示资料/s)
})

test('it brings a file of the project into view', async () => {
  const { write, until, project, shell } = await aWorkbench()
  await writeFile(join(project, 'notes.md'), '# 记录')
  shell.window.show()
  shell.window.focus()
  await write('打开一个文件给我看')
  const pushed = await vi.waitUntil(() => shell.messages.pushed('vrd:workspace-show')[0], { timeout: 20_000 })
  const request = fieldsOf(pushed[0])
  expect(request).toMatchObject({ view: 'files', path: 'notes.md' })
  // The request's own fields go back with the reply, and the turn's closing answer then reports
  // the file as opened.
  await shell.messages.invoke('vrd:workspace-show-reply', { ...request, view_visible: true, file_status: 'previewed' })
  expect(lastAnswer(await until(hasEnded))).toContain('已在文件页打开 notes.md')
})

test('it fetches a table from the drive, and its sandboxed command reads the copy', async () => {
  const { write, until } = await aWorkbench({ samples: ['drive'] })
  await write('分析云盘里的表格')
  expect(lastAnswer(await until(hasEnded))).toMatch(/^生长曲线\.csv 共有 11 行数据。.*\| 敲除株 \| 11 \|/s)
})
