/*
 * Writes a Python and an R program into a new results folder, runs both on the same table and
 * reports what they print, with links to their figures. It ends early, before any table is looked
 * for, if the session's environment variable is blank. The programs get their paths as arguments,
 * so their text is the same for every table.
 */
import { type Answer, say, type Task, type Work } from '../language.ts'
import { plain } from '../markdown.ts'
import { addFiles, callIfOffered, quoted, run } from '../tools.ts'
import { findTable, freeFolder } from './places.ts'

/**
 * The doubled backslash leaves `\t` for Python to read. Empty cells are dropped before counting,
 * so n is the number of values and not of rows.
 */
const pythonProgram = `import sys

import matplotlib.pyplot as plt
import pandas as pd

table, figure = sys.argv[1:]
numbers = pd.read_csv(table, sep="\\t" if table.lower().endswith(".tsv") else ",").select_dtypes("number")
if numbers.empty:
    sys.exit("表格里没有数值列。")
values = numbers.iloc[:, -1].dropna()
print(f"n = {len(values)}，均值 {values.mean():.4g}，标准差 {values.std():.4g}")
values.plot.hist(title=f"{values.name} 的分布", edgecolor="white")
plt.ylabel("频数")
plt.savefig(figure, dpi=150)`

/**
 * `check.names = FALSE` stops R from rewriting column names, which appear in the title and on the
 * axis.
 */
const rProgram = `library(ggplot2)

paths <- commandArgs(trailingOnly = TRUE)
separator <- if (endsWith(tolower(paths[1]), ".tsv")) "\\t" else ","
numbers <- Filter(is.numeric, read.csv(paths[1], sep = separator, check.names = FALSE))
name <- names(numbers)[ncol(numbers)]
values <- na.omit(numbers[[ncol(numbers)]])
cat(sprintf("中位数 %.4g，四分位距 %.4g\\n", median(values), IQR(values)))
figure <- ggplot(mapping = aes("", values)) +
  geom_boxplot(width = 0.3) +
  geom_point() +
  labs(title = paste(name, "的箱线图"), x = NULL, y = name)
ggsave(paths[2], figure, device = ragg::agg_png, width = 5, height = 4, dpi = 150, bg = "white")`

/** Draws a table's last column of numbers once in each language, with the managed interpreters only. */
export function* pythonAndR(task: Task): Work<Answer> {
  const version = yield* run('printf %s "$VRD_SCIENCE_VERSION"', [say('先看看这个会话有没有基础计算环境。')])
  if (!version.trim()) return [say('这个会话没有基础计算环境。请在“应用”的“插件”里安装它，再新开一个会话。')]

  const path = yield* findTable(task, [])
  const folder = yield* freeFolder()
  yield* addFiles({ [`${folder}/analysis.py`]: pythonProgram, [`${folder}/analysis.R`]: rProgram })
  // The order of the arguments is fixed by the programs: first the table, then the figure. Each is
  // quoted because a table's name may contain spaces.
  const analyse = (interpreter: string, program: string, figure: string) =>
    run([interpreter, ...[`${folder}/${program}`, `./${path}`, `${folder}/${figure}`].map(quoted)].join(' '))
  const fromPython = yield* analyse('python', 'analysis.py', 'python.png')
  const fromR = yield* analyse('Rscript', 'analysis.R', 'r.png')

  const closing = callIfOffered(task, 'report_deliverables', { paths: [`${folder}/python.png`, `${folder}/r.png`] })
  // `answerDue` takes an answer without calls for the final one, so yielding an empty list would
  // end the script before its report.
  if (closing.length > 0) yield closing
  return [
    say(`${plain(path)} 的最后一个数值列：

- Python：${plain(fromPython.trim())}（[直方图](${folder}/python.png)）
- R：${plain(fromR.trim())}（[箱线图](${folder}/r.png)）`),
  ]
}
