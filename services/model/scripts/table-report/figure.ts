import { barChart, type Chart, lineChart, MOST_SERIES } from './charts.ts'
import { asNumbers, type Column, type NumberColumn, summaryOf, type Table } from './table.ts'

const MOST_BARS = 12

/** Chooses by the table's shape: curves along a rising first column, else means by group, else values by row. */
export function figureOf(table: Table, numbers: [NumberColumn, ...NumberColumn[]]): Chart {
  const [first, second, ...others] = numbers
  const startsWithAxis = second && first.name === table.columns[0]?.name && isRising(first)
  const grouping = table.columns.find(isGrouping)
  if (grouping) return meansByGroup(grouping, startsWithAxis ? second : first)
  if (startsWithAxis) return lineChart(first, [second, ...others].slice(0, MOST_SERIES))
  return lineChart({ name: '行号', values: first.values.map((_, index) => index + 1) }, [first])
}

function isRising({ values }: NumberColumn): boolean {
  return values.every((value, index) => value !== undefined && value > (values[index - 1] ?? Number.NEGATIVE_INFINITY))
}

function isGrouping(column: Column): boolean {
  const groupCount = new Set(column.cells).size
  return !asNumbers(column) && groupCount > 1 && groupCount <= MOST_BARS
}

function meansByGroup({ name, cells }: Column, measure: NumberColumn): Chart {
  const bars = [...new Set(cells)]
    .map(label => ({ label, value: summaryOf(measure.values.filter((_, row) => cells[row] === label)).mean }))
    .filter(({ value }) => !Number.isNaN(value))
  return barChart(`${measure.name} 的均值，按 ${name} 分组`, name, bars)
}
