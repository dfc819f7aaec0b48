import { type Step, say, type Task, type Work } from '../language.ts'
import { addFiles, linesOf, quoted, run } from '../tools.ts'
import { samplePath, sampleTable } from './sample-table.ts'

const tables = `find . -maxdepth 3 -name '.?*' -prune -o -type f -iname '*.[ct]sv'`
const inOrder = 'sort | head -n 40'
/** A whole cell, before or behind a comma, a tab or the end of a line from Windows. */
const numberCell = '(^|[,[:cntrl:]])-?[0-9.]+([,[:cntrl:]]|$)'
/** Tables with a number come first, and once more among all. */
const findTables = `${tables} -exec grep -lE '${numberCell}' {} + | ${inOrder}; ${tables} -print | ${inOrder}`
const resultsFolder = '演示结果'

/** The table that the task names, else the first one, if possible with numbers, else a sample. */
export function* findTable(task: Task, before: Step[]): Work<string> {
  const paths = linesOf(yield* run(findTables, before)).map(path => path.replace(/^\.\//, ''))
  const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
  const named = paths.filter(path => task.text.includes(nameOf(path)))
  // Of `counts.csv` and `raw_counts.csv`, a task that names the second contains both.
  const path = named.toSorted((one, other) => nameOf(other).length - nameOf(one).length)[0] ?? paths[0]
  if (path) return path
  yield* addFiles({ [samplePath]: sampleTable }, [say('这里没有 CSV 或 TSV 表格，我造一份虚构的生长曲线来演示。')])
  return samplePath
}

/** A name for the results that nothing in the project has yet. */
export function* freeFolder(): Work<string> {
  const taken = linesOf(yield* run(`find . -maxdepth 1 -name ${quoted(`${resultsFolder}*`)}`))
  for (let count = 1; ; count++) {
    const name = count === 1 ? resultsFolder : `${resultsFolder}-${count}`
    if (!taken.includes(`./${name}`)) return name
  }
}
