import { barChart, type Chart, lineChart, mostSeries } from './charts.ts'
import { asNumbers, type Column, type NumberColumn, summaryOf, type Table } from './table.ts'

const mostBars = 12

/** Chooses by the table's shape: means by group, else curves along a rising first column, else values by row. */
export function figureOf(table: Table, numbers: [NumberColumn, ...NumberColumn[]]): Chart {
  const [first, second, ...others] = numbers
  const startsWithAxis = second && first.name === table.columns[0]?.name && isRising(first)
  const grouping = groupingOf(table)
  if (grouping) return meansByGroup(grouping, startsWithAxis ? second : first)
  if (startsWithAxis) return lineChart(first, [second, ...others].slice(0, mostSeries))
  return lineChart({ name: '行号', values: first.values.map((_, index) => index + 1) }, [first])
}

function isRising({ values }: NumberColumn): boolean {
  return values.every((value, index) => value !== undefined && value > (values[index - 1] ?? Number.NEGATIVE_INFINITY))
}

/** The text column with the fewest groups: in a short table the names of the samples would pass for groups, too. */
function groupingOf({ columns }: Table): Column | undefined {
  const groupCount = ({ cells }: Column) => new Set(cells).size
  return columns
    .filter(column => !asNumbers(column) && groupCount(column) > 1 && groupCount(column) <= mostBars)
    .toSorted((one, other) => groupCount(one) - groupCount(other))[0]
}

function meansByGroup({ name, cells }: Column, measure: NumberColumn): Chart {
  const bars = [...new Set(cells)]
    .map(label => ({ label, value: summaryOf(measure.values.filter((_, row) => cells[row] === label)).mean }))
    .filter(({ value }) => !Number.isNaN(value))
  return barChart(`“${measure.name}”的均值，按“${name}”分组`, name, bars)
}
