import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aProjectWith, openFile } from '../support/files-journey.ts'
import type { Journey } from '../support/journey.ts'

const patience = { timeout: 30_000 }

/** How much more red than green is painted there, from -255 to 255. */
async function rednessOf({ page }: Journey, selector: string): Promise<number> {
  const [red, green] = (await sharp(await page.locator(selector).screenshot()).stats()).channels
  return (red?.mean ?? 0) - (green?.mean ?? 0)
}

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
  await journey.page.getByText('失败资源列表（1）').click()
  expect(await journey.control('list', '失败资源列表').innerText()).toContain('图片 plot.png HTTP 404')
  const shownPage = () => rednessOf(journey, '.vrd-browser-surface')
  await expect.poll(shownPage, patience).toBeGreaterThan(20)
  await journey.picture('report')

  await journey.page.locator('[data-file-path="weights.csv"]').click({ button: 'right' })
  await expect.poll(shownPage, patience).toBeLessThan(5)
  await journey.page.keyboard.press('Escape')
  await expect.poll(shownPage, patience).toBeGreaterThan(20)
})
