/*
 * Checks which sentences start a script, by comparing the first answer to each with the
 * introduction that a greeting gets. The request holds no tool results, so `answerDue` stops at a
 * script's first calls or at its final answer. The steps are compared as JSON.
 */
import { expect, test } from 'vitest'
import { homePromptGroups, workflowTemplates } from '../../../renderer/workspace/home/starting-points.ts'
import { defaultScript } from './default-script.ts'
import { answerDue } from './replay.ts'

function firstAnswerTo(text: string): string {
  const input = [{ type: 'message' as const, role: 'user' as const, content: text }]
  const tools = [{ type: 'function' as const, name: 'run_command', parameters: {} }]
  return JSON.stringify(
    answerDue(defaultScript, { model: 'vrd-default', stream: true, input, tools }, 'http://127.0.0.1:1'),
  )
}

const introduction = firstAnswerTo('你好')

test.each([
  ...homePromptGroups.flatMap(({ examples }) => Object.values(examples)),
  ...workflowTemplates.map(({ prompt }) => prompt),
  '分析 p53 的突变',
  '搜索铁死亡的文献',
  '分析云盘里的体重.csv',
  '翻译并分析体重.csv',
  '分析\n本地文件引用："notes.md"\n',
  '分析\n用户附件 "paper.pdf"，本地只读输入副本路径："/copies/paper.pdf"',
])('no script does “%s”, so it gets the introduction', task => {
  expect(firstAnswerTo(task)).toBe(introduction)
})

test.each([
  '请分析 示例数据/生长曲线.csv',
  '统计体重.csv并画图',
  '用 Python 分析小鼠体重.csv',
  '分析\n本地文件引用："原始 数据/counts (1).csv"\n',
])('“%s” names its table', task => {
  expect(firstAnswerTo(task)).not.toBe(introduction)
})

// These are 100,000 letters: a pattern that backtracks over them would show up as a slow test.
test('a long sequence in the task does not hold up the services', () => {
  expect(firstAnswerTo(`分析 ${'acgt'.repeat(25_000)}`)).toBe(introduction)
})

test('a report is written although several tables are attached', () => {
  const tables = ['a.csv', 'b.tsv'].map(name => `用户附件 "${name}"，本地只读输入副本路径："/copies/${name}"`)
  expect(firstAnswerTo(['分析', ...tables].join('\n'))).not.toBe(introduction)
})

// The offered sentences are read from the introduction itself, between its curly quotes. A
// sentence that falls back to the introduction, or two that share a first answer, would make the
// set smaller than expected.
test('each sentence that the introduction offers starts a script of its own', () => {
  const offered = Array.from(introduction.matchAll(/“(.+?)”/g), ([, sentence = '']) => firstAnswerTo(sentence))
  expect(offered.length).toBeGreaterThan(1)
  expect(new Set([introduction, ...offered]).size).toBe(offered.length + 1)
})
