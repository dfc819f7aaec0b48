import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aProjectWith, openFile } from '../support/journeys/files-journey.ts'
import { openPlugin } from '../support/journeys/plugins-journey.ts'
import { aScientist, startAnotherTask, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { fetchOfficeDocuments } from '../support/samples/office-documents.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

/** The first request for a component waits until the services have packed it. */
const timeout = 900_000

test('with the science environment a task leaves a figure from Python and one from R', { timeout }, async () => {
  const { journey, folder } = await aScientist()
  await startTask(journey, folder, '你好')
  const science = await openPlugin(journey, '基础计算环境')
  await science.press('安装')
  await science.untilSays('新启动的会话将使用此版本', timeout)
  await journey.picture('science')

  await startAnotherTask(journey, '用 Python 和 R 分析表格')
  await untilTurnsEnded(journey, 1)
  const conversation = journey.page.locator('#vrd-task-conversation')
  // Four values with a mean of 25.75 add up to 103. The s flag lets the pattern run across line
  // breaks between the mean and the median.
  expect(await conversation.innerText()).toMatch(/n = 4，均值 25\.75.*中位数 25\.5/s)
  for (const [link, file] of [
    ['直方图', 'python'],
    ['箱线图', 'r'],
  ] as const) {
    // Reading the metadata proves that the file on disk holds a PNG image, whatever its name says.
    expect(await sharp(join(folder, `演示结果/${file}.png`)).metadata()).toMatchObject({ format: 'png' })
    await conversation.getByText(link, { exact: true }).click()
    await journey.control('img', new RegExp(`${file}\\.png`)).waitFor()
    await journey.picture(file)
  }
})

test("Word's, PowerPoint's and Excel's own files are shown", { timeout }, async () => {
  const { journey } = await aProjectWith(await fetchOfficeDocuments(await temporaryFolder()))
  await openFile(journey, 'example.docx')
  await journey.control('button', '安装组件').click()
  // Playwright waits for this button until the installation is done, so the click itself gets the
  // long limit.
  await journey.control('button', '打开预览').click({ timeout })
  const texts = {
    'example.docx': 'Sub title 1',
    'example.pptx': 'Title',
    'deaths.xlsx': 'Bowie',
    'deaths.xls': 'Bowie',
  }
  for (const [name, text] of Object.entries(texts)) {
    await openFile(journey, name)
    // Both workbooks contain the same name, so the text is looked for inside the preview of this
    // very path. Otherwise the preview of the file before could pass for it.
    await journey.page.locator(`[data-previewed-path="${name}"]`).getByText(text).first().waitFor()
    await journey.picture(name)
  }
})
