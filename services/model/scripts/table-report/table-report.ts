/*
 * Turns a CSV or TSV table into descriptive statistics, an SVG chart and a Markdown report in a
 * new folder. `tableReport` reads the start of the table, parses it and keeps the numeric columns,
 * and it ends with an explanation if the encoding is wrong or no such column exists.
 * `summariseTable` shares these steps but writes no files. Whether the table was cut is found out
 * while reading, and this decides both how it is parsed and how the findings describe their scope.
 */
import { type Answer, type Step, say, type Task, think, type Work } from '../language.ts'
import { markdownTable, plain } from '../markdown.ts'
import { addFiles, callIfOffered, planAt, quoted, run } from '../tools.ts'
import { findAttachedTable } from './attached-table.ts'
import { figureOf } from './figure.ts'
import { findTable, freeFolder } from './places.ts'
import { samplePath } from './sample-table.ts'
import { asNumbers, type NumberColumn, parseTable, shown, summaryOf } from './table.ts'

const plan = ['找到表格', '读取并统计', '画图并写报告']
const caveat = '演示模型按脚本工作，只做描述性统计，不做检验。'

/** The runtime cuts what a tool answers at 10,000 bytes. */
const readBytes = 8000
const mostColumnsShown = 12

/** Takes the attached table or finds one in the project folder, sums it up, draws it and writes a report. No file is ever changed. */
export function* tableReport(task: Task): Work<Answer> {
  const attached = findAttachedTable(task.text)
  // For an attached table this is only the name to show, while its copy is read from
  // `attached.path`; no search takes place then.
  const path =
    attached?.name ??
    (yield* findTable(task, [
      think('先看看文件夹里有哪些表格。'),
      say('我先找表格，再统计、画图、写报告。'),
      ...planAt(task, plan, 0),
    ]))
  const { text, isCut } = yield* readStart(attached?.path ?? `./${path}`, [
    ...planAt(task, plan, 1),
    say(`读取 ${plain(path)}。`),
  ])
  // A replacement character is taken as a sign of another encoding. One left at the end by the cut
  // has already been removed.
  if (text.includes('\uFFFD')) return [say(`${plain(path)} 不是 UTF-8 编码，请另存为 UTF-8 后再试。`)]
  const table = parseTable(text, { isCut })
  // `asNumbers` gives undefined for a column that is not numeric, and the empty list drops it.
  const [first, ...others] = table.columns.flatMap(column => asNumbers(column) ?? [])
  if (!first) return [say(`${plain(path)} 里没有找到数值列，无法统计和画图。`)]

  const figure = figureOf(table, [first, ...others])
  const findings = `${scopeOf(path, table.rowCount, isCut)}\n\n${statisticsOf([first, ...others])}`
  const report = `# 数据概览\n\n${findings}\n\n## 图\n\n![${plain(figure.title)}](figure.svg)\n\n${caveat}`
  // The folder is chosen before anything is written, so that the results of an earlier run stay as
  // they are.
  const folder = yield* freeFolder()
  const files = { [`${folder}/figure.svg`]: figure.svg, [`${folder}/report.md`]: report }
  yield* addFiles(files, [
    ...planAt(task, plan, 2),
    think(`有 ${others.length + 1} 个数值列，适合画的图是：${figure.title}。`),
  ])

  const paths = Object.keys(files)
  const closing = [...planAt(task, plan, plan.length), ...callIfOffered(task, 'report_deliverables', { paths })]
  // If there is nothing to send, the script must not yield: a yielded answer without calls would
  // be returned as the last one.
  if (closing.length > 0) yield closing
  return [
    say(`${findings}\n\n[图](${folder}/figure.svg)和[报告](${folder}/report.md)已写入“${folder}”文件夹。${caveat}`),
  ]
}

/** The statistics alone, of a table that lies outside the project under another name. */
export function* summariseTable(path: string, name: string): Work<string> {
  const { text, isCut } = yield* readStart(path, [])
  const table = parseTable(text, { isCut })
  const columns = table.columns.flatMap(column => asNumbers(column) ?? [])
  if (text.includes('\uFFFD') || columns.length === 0) return `${plain(name)} 不是带数值列的 UTF-8 表格，无法统计。`
  return [scopeOf(name, table.rowCount, isCut), statisticsOf(columns), caveat].join('\n\n')
}

function* readStart(path: string, before: Step[]): Work<{ text: string; isCut: boolean }> {
  const file = quoted(path)
  // The first line is the size from `wc`, the rest is the table. The size is that of the whole
  // file, so 8000 bytes count as complete and 8001 as cut.
  const [size, ...lines] = (yield* run(`wc -c < ${file} && head -c ${readBytes} ${file}`, before)).split('\n')
  // The cut may fall inside a character.
  return { text: lines.join('\n').replace(/\uFFFD$/, ''), isCut: Number(size) > readBytes }
}

function scopeOf(path: string, rowCount: number, isCut: boolean): string {
  const name = path === samplePath ? `${plain(path)}（虚构的示例）` : `${plain(path)} `
  return isCut ? `${name}较大，**以下只统计了前 ${rowCount} 行**。` : `${name}共有 ${rowCount} 行数据。`
}

function statisticsOf(columns: NumberColumn[]): string {
  const rows = columns.slice(0, mostColumnsShown).map(({ name, values }) => {
    const { count, mean, deviation, least, most } = summaryOf(values)
    return [plain(name), ...[count, mean, deviation, least, most].map(shown)]
  })
  const table = markdownTable(['列', 'n', '均值', '标准差', '最小值', '最大值'], rows)
  // Of 15 numeric columns, 12 are listed and the note speaks of 3 more.
  return rows.length < columns.length ? `${table}\n\n另有 ${columns.length - rows.length} 个数值列未列出。` : table
}
