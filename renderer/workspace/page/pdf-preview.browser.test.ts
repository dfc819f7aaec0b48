import { expect, test } from 'vitest'
import { makePdf } from '../../../tests/support/samples/make-pdf.ts'
import { button, workspacePages } from './workspace-page.fixture.ts'

const aWorkspace = workspacePages()

async function anOpenPdf(bytes: Buffer) {
  const { folder, page } = await aWorkspace()
  function write(content: Buffer) {
    const dataURL = `data:application/pdf;base64,${content.toString('base64')}`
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
  await preview.getByText('初稿1', { exact: true }).waitFor()
  await page.getByRole('figure', { name: '第 40 页' }).scrollIntoViewIfNeeded()
  await page.getByText('初稿40').waitFor()
  await page.getByText('初稿1', { exact: true }).waitFor({ state: 'detached' })
  expect(await page.locator('canvas').count()).toBeLessThan(10)

  write(pagesOf('定稿'))
  await preview.getByText('定稿40').waitFor()
  const widthOfPage = async () => (await page.locator('.vrd-pdf-sheet').first().boundingBox())?.width ?? 0
  const fitted = await widthOfPage()
  for (let step = 0; step < 5; step++) await button(page, '缩小文档').click()
  expect([await widthOfPage(), await button(page, '缩小文档').isDisabled()]).toEqual([Math.round(fitted / 2), true])
  await preview.getByText('定稿40').waitFor()
})

test('a protected document asks until the password is right', async () => {
  const { page, preview } = await anOpenPdf(makePdf([''], { password: 'secret' }))
  const field = page.getByLabel('文档打开密码')
  await field.fill('wrong')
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
  write(makePdf(['完好']))
  await preview.getByText('完好').waitFor()
})
