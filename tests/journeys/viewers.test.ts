/*
 * Drives the application as a person would and checks what they see: a drawn structure, a page
 * that leads to a report, and two very large files. Each test makes its own project and works
 * through the journey it gets back. Where the result is only pixels, a screenshot is boiled down
 * to one number, which is polled until it crosses a bound.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aProjectWith, openFile } from '../support/journeys/files-journey.ts'
import type { Journey } from '../support/journeys/journey.ts'

/**
 * Replaces the far shorter default of expect.poll, for painting that lags behind the page's
 * elements.
 */
const patience = { timeout: 30_000 }

/** How much more red than green is painted there, from -255 to 255. */
async function rednessOf({ page }: Journey, selector: string): Promise<number> {
  // The channels come in the order red, green, blue, each with its mean. An area filled evenly
  // with #fdd gives 255 - 221 = 34, and white or any grey gives 0.
  const [red, green] = (await sharp(await page.locator(selector).screenshot()).stats()).channels
  return (red?.mean ?? 0) - (green?.mean ?? 0)
}

/**
 * PDB records are read by column, so the runs of spaces must stay as they are.
 */
const water = `HETATM    1  O   HOH A   1       0.000   0.000   0.000  1.00  0.00           O
HETATM    2  H1  HOH A   1       0.757   0.586   0.000  1.00  0.00           H
HETATM    3  H2  HOH A   1      -0.757   0.586   0.000  1.00  0.00           H
END
`

test('a structure is drawn, also after a file that holds none', async () => {
  const { journey } = await aProjectWith({ 'water.pdb': water, 'broken.cif': 'no structure' })
  await openFile(journey, 'broken.cif')
  await journey.page.getByRole('alert').getByText('三维结构加载失败').waitFor()
  // The viewer logs what it couldn't read.
  journey.problems.length = 0

  await openFile(journey, 'water.pdb')
  await journey.page.locator('.fv-structure3d-overlay').waitFor({ state: 'detached' })
  // A detached overlay doesn't prove that anything was drawn. An empty grey canvas stays at 0, so
  // only colour gets past the bound.
  await expect.poll(() => rednessOf(journey, '.fv-structure3d-canvas canvas'), patience).toBeGreaterThan(0.5)
  await journey.picture('structure')
})

test('a page leads to a report, which tells what it misses and makes way for a menu', async () => {
  const { journey } = await aProjectWith({
    'index.html': '<script>onload = () => { location = "report.html" }</script>',
    'report.html': '<meta charset="utf-8"><body style="background: #fdd"><h1>体重报告</h1><img src="plot.png">',
  })
  await openFile(journey, 'index.html')
  await journey.page.locator('[data-previewed-path="report.html"]').waitFor()
  // The closing bracket is part of the match, so this also requires that exactly one resource
  // failed.
  await journey.page.getByText('失败资源列表（1）').click()
  expect(await journey.control('list', '失败资源列表').innerText()).toContain('图片 plot.png HTTP 404')
  // The report's background alone gives about 34, so above 20 means shown and below 5 means
  // hidden.
  const shownPage = () => rednessOf(journey, '.vrd-browser-surface')
  await expect.poll(shownPage, patience).toBeGreaterThan(20)
  await journey.picture('report')

  await journey.page.locator('[data-file-path="weights.csv"]').click({ button: 'right' })
  await expect.poll(shownPage, patience).toBeLessThan(5)
  await journey.page.keyboard.press('Escape')
  // Closing the menu has to bring the page back, not just leave the space empty.
  await expect.poll(shownPage, patience).toBeGreaterThan(20)
})

test('a count matrix and a log of many megabytes open at once, and scroll to their ends', async () => {
  const lines = (count: number, line: (number: number) => string) =>
    Array.from({ length: count }, (_, number) => `${line(number)}\n`).join('')
  const { journey } = await aProjectWith({
    'counts.csv': lines(1000, row => `gene${row},${'7,'.repeat(400)}${row === 0 ? 'last sample' : `end${row}`}`),
    'calls.vcf': lines(350_000, line => `chr1\t${line}\tA\tG\tPASS\t样本 ${line}`),
  })
  const { page } = journey
  const scrollToEnd = (selector: string) => page.locator(selector).evaluate(element => element.scrollTo(1e9, 1e9))

  await openFile(journey, 'counts.csv')
  await journey.control('cell', 'gene1').waitFor()
  // The file has 1000 rows of 402 fields, about 402,000 cells, so staying under 5000 shows that
  // only a part of them is in the page.
  expect(await page.locator('.vrd-data-table td').count()).toBeLessThan(5000)
  await scrollToEnd('.vrd-table-scroll')
  // Row 0 became the header, so the last row ends in end999 and the header in "last sample".
  await journey.control('cell', 'end999').waitFor()
  await journey.control('columnheader', 'last sample').waitFor()
  await journey.picture('matrix')

  await openFile(journey, 'calls.vcf')
  await page.locator('[data-previewed-path="calls.vcf"]').waitFor()
  const lastPiece = page.locator('.vrd-large-text > :last-child')
  // What the browser skips has no rendered text.
  expect(await lastPiece.innerText()).toBe('')
  await scrollToEnd('.vrd-large-text')
  await expect.poll(() => lastPiece.innerText()).toMatch(/样本 349999\n$/)
})
