/*
 * Opens PDFs made on the spot in the file preview and checks drawing, zoom, text selection,
 * passwords and damage. anOpenPdf writes the bytes as paper.pdf, opens it through the files tab
 * and returns write, with which a test replaces the file while it is open.
 */
import { expect, test } from 'vitest'
import { samplePdf } from '../../../services/pdf/sample-pdf.ts'
import { makePdf } from '../../../tests/support/samples/make-pdf.ts'
import { button, workspacePages } from './workspace-page.fixture.ts'

const aWorkspace = workspacePages()

async function anOpenPdf(bytes: Buffer) {
  const { folder, page } = await aWorkspace()
  function write(content: Buffer) {
    const dataURL = `data:application/pdf;base64,${content.toString('base64')}`
    // The data URL doubles as the version, so other bytes always count as a new version and the
    // same bytes don't.
    folder.write('paper.pdf', '', { kind: 'pdf', editable: false, dataURL, version: dataURL })
  }
  write(bytes)
  await button(page, '文件').click()
  await button(page, '刷新').click()
  await button(page, 'paper.pdf').click()
  return { page, write, preview: page.locator('[data-previewed-path="paper.pdf"]') }
}

const pagesOf = (word: string) => makePdf(Array.from({ length: 100 }, (_, index) => `${word}${index + 1}`))

test('only pages near the view are drawn, Chinese ones too, and a new version or size keeps the place', async () => {
  const { page, write, preview } = await anOpenPdf(pagesOf('初稿'))
  // Exact, since the text of page 1 is also the beginning of that of pages 10 to 19 and 100.
  await preview.getByText('初稿1', { exact: true }).waitFor()
  await page.getByRole('figure', { name: '第 40 页' }).scrollIntoViewIfNeeded()
  await page.getByText('初稿40').waitFor()
  // Page 40 is in view, so the text of page 1 has to leave the document again. Fewer than ten
  // canvases may remain for the 100 pages.
  await page.getByText('初稿1', { exact: true }).waitFor({ state: 'detached' })
  expect(await page.locator('canvas').count()).toBeLessThan(10)

  write(pagesOf('定稿'))
  await preview.getByText('定稿40').waitFor()
  const widthOfPage = async () => (await page.locator('.vrd-pdf-sheet').first().boundingBox())?.width ?? 0
  const fitted = await widthOfPage()
  for (let step = 0; step < 5; step++) await button(page, '缩小文档').click()
  // Five steps lead from the fitted width to half of it, say from 800 to 400, and there the button
  // is disabled. Page 40 must still be in its place afterwards.
  expect(await widthOfPage()).toEqual(Math.round(fitted / 2))
  expect(await button(page, '缩小文档').isDisabled()).toBe(true)
  await preview.getByText('定稿40').waitFor()
})

test('a passage is selected from margin to margin, and no further', async () => {
  const sentences = Array.from({ length: 12 }, (_, index) => `Sentence ${index + 1} tells how long the cells survived.`)
  const { page, preview } = await anOpenPdf(samplePdf('Catalase', [{ heading: 'Results', text: sentences.join(' ') }]))
  const lines = preview.locator('.vrd-pdf-text span')
  // Once the sixth line is there, the fourth and fifth are too, and the passage has text before
  // and after it that must stay unselected.
  await lines.nth(5).waitFor()
  const first = await lines.nth(3).boundingBox()
  const last = await lines.nth(4).boundingBox()
  if (!first || !last) throw new Error('The lines have no place')
  const selected = async () => (await page.evaluate(() => String(getSelection()))).trim()
  const passage = `${await lines.nth(3).innerText()}\n${await lines.nth(4).innerText()}`
  // Both ends lie 10 pixels outside the text, in the margins, at half the height of their lines.
  const start = { x: first.x - 10, y: first.y + first.height / 2 }
  const end = { x: last.x + last.width + 10, y: last.y + last.height / 2 }
  // Dragging backwards has to select the same passage as dragging forwards.
  for (const [from, to] of [
    [start, end],
    [end, start],
  ] as const) {
    await page.mouse.move(from.x, from.y)
    await page.mouse.down()
    await page.mouse.move(to.x, to.y, { steps: 10 })
    await page.mouse.up()
    expect(await selected()).toBe(passage)
    // Clears the selection, so that the second direction can't pass on what the first one left.
    await page.evaluate(() => getSelection()?.empty())
  }
})

test('a scan without any text leaves the window its place', async () => {
  const { page, preview } = await anOpenPdf(makePdf(['']))
  await preview.locator('canvas').waitFor()
  // The distance from the sidebar's lower edge to the window's. Zero means that the preview hasn't
  // stretched or shifted the layout.
  const bottom = await page
    .locator('.sidebar')
    .evaluate(sidebar => sidebar.getBoundingClientRect().bottom - innerHeight)
  expect(bottom).toBe(0)
})

test('a protected document asks until the password is right', async () => {
  const { page, preview } = await anOpenPdf(makePdf([''], { password: 'secret' }))
  const field = page.getByLabel('文档打开密码')
  await field.fill('wrong')
  // Typing alone brings no complaint. Only Enter submits the password.
  expect(await page.getByRole('alert').count()).toBe(0)
  await field.press('Enter')
  await page.getByRole('alert').getByText('密码不正确，请重试。').waitFor()
  await field.fill('secret')
  await field.press('Enter')
  await preview.waitFor()
})

test('a damaged document says so, and shows once it has been mended', async () => {
  const { page, write, preview } = await anOpenPdf(Buffer.from('%PDF-1.4 and no more'))
  await page.getByRole('alert').getByText('无法读取此 PDF。文件可能损坏或受密码保护。').waitFor()
  expect(await preview.count()).toBe(0)
  // Mending the file on disk is enough: the preview comes without another click.
  write(makePdf(['完好']))
  await preview.getByText('完好').waitFor()
})
