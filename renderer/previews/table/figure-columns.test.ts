/*
 * Checks which columns count as figures when signs, exponents, gaps and short rows are mixed.
 */
import { expect, test } from 'vitest'
import { findFigureColumns } from './figure-columns.ts'

test('a column of figures may have gaps, but no words', () => {
  const table = [
    ['gene', 'log2FC', 'padj', 'well', 'empty'],
    ['Cidea', '+5.82', '1.4e-41', 'A1', ''],
    ['Scd1', '−1.18', 'NA', '2', 'NA'],
    ['Fgf21', '1,284.5', '0.05'],
  ]
  // One 'A1' rules out 'well', and 'empty' has nothing left once its gaps are dropped.
  expect(findFigureColumns(table)).toEqual([false, true, true, false, false])
})
