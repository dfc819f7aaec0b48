/*
 * Opens published sequence, structure, PDF and table files, and one generated vector, in the
 * desktop's file preview. Sequence checks lean on the footer, which states the record's length and
 * the current selection, while structures appear on a bare canvas and are judged by how much ink
 * it holds. Most steps open a file through show, which waits for the preview to name that path, so
 * later checks cannot be met by the file shown before. The last test follows one sequence through
 * a rename and into a message.
 */
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { aProjectWith, openFile } from '../support/journeys/files-journey.ts'
import type { Journey } from '../support/journeys/journey.ts'
import { sendMessage } from '../support/journeys/task-journey.ts'
import { publishedFile } from '../support/samples/published-files.ts'
import { dnaPacket, featuresPacket, makeSnapgene, randomBases } from '../support/samples/sequence-files.ts'
import { accessibilityProblems } from '../support/window/accessibility.ts'

async function show(journey: Journey, path: string): Promise<void> {
  await openFile(journey, path)
  await journey.page.locator(`[data-previewed-path="${path}"]`).waitFor()
}

const footerShows = ({ page }: Journey, text: string) => page.locator('.vrd-seq-footer').getByText(text).waitFor()

async function search(journey: Journey, query: string): Promise<void> {
  await journey.control('textbox', '搜索当前序列').fill(query)
  await journey.control('button', '精确搜索当前记录').click()
}

test('sequence files are drawn, searched, copied from and paged through', async () => {
  // The second range ends before it starts. On the 3,000 bases made below, 2800–150 runs across
  // the origin and covers 201 + 150 = 351 bases.
  const features = `<Feature name="AmpR" type="CDS" directionality="2"><Segment range="400-1260"/></Feature>
    <Feature name="复制起点" type="rep_origin" directionality="1"><Segment range="2800-150"/></Feature>`
  const { journey } = await aProjectWith({
    'plasmid.gb': publishedFile('Tests/GenBank/NC_005816.gb'),
    'chloroplast.gb': publishedFile('Tests/GenBank/NC_000932.gb'),
    'orchids.fasta': publishedFile('Doc/examples/ls_orchid.fasta'),
    'proteins.faa': publishedFile('Tests/GenBank/NC_005816.faa'),
    'vector.dna': makeSnapgene(dnaPacket(randomBases(3000)), featuresPacket(features)),
  })
  const { page } = journey

  await journey.control('button', '折叠对话').click()
  await show(journey, 'plasmid.gb')
  await footerShows(journey, 'DNA · 9,609 bp')
  await journey.control('combobox', '图谱视图').selectOption('环形')
  await journey.control('button', '注释详情').click()
  // Written half in small letters to show that case does not matter. The first 9 bases end the
  // circle of 9,609 and the other 10 begin it again, hence the selection 9601–10.
  await search(journey, 'cgacccctgTGTAACGAAC')
  await footerShows(journey, '选区 9601–10（跨原点）')
  await journey.control('button', '复制选中序列').click()
  await journey.control('button', '已复制序列').waitFor()
  // Pasting into a text field makes the clipboard readable. The copy comes out in capitals, in
  // reading order across the origin.
  await journey.control('textbox', '筛选记录').press('Control+v')
  await expect.poll(() => journey.control('textbox', '筛选记录').inputValue()).toBe('CGACCCCTGTGTAACGAAC')
  await journey.control('button', 'pim').first().click()
  await footerShows(journey, '选区 4343–4780')
  expect(await accessibilityProblems(page)).toEqual([])
  await journey.picture('plasmid')

  await show(journey, 'chloroplast.gb')
  await journey.control('button', '下一区间').click()
  await footerShows(journey, '–20000')
  // A start beyond the last base must give an error and not an empty map, and the preview must
  // recover from it through the retry button.
  await journey.control('spinbutton', '区间起点').fill('154479')
  await journey.control('button', '跳转区间').click()
  await page.getByRole('alert').getByText('区间超出序列长度。').waitFor()
  await journey.picture('beyond-the-end')
  await journey.control('button', '重试').click()
  await search(journey, 'ATGTCACCACAAACAGAGACTAAAGC')
  // The 26 letters searched for fill 54958 to 54983, with both ends counted. The hit lies far
  // outside the range shown before, so the map has to move there.
  await footerShows(journey, '选区 54958–54983')
  // The footer can change before the map is drawn, so the picture waits for the ready mark.
  await page.locator('[data-sequence-ready]').waitFor()
  await journey.picture('chloroplast')
  await journey.control('button', '注释详情').click()
  await journey.control('searchbox', '筛选注释').fill('ycf3 gene')
  await journey.control('button', 'ycf3').first().click()
  await footerShows(journey, '选区 42584–44591')
  // Asks only that the mark exists in the page, not that Playwright counts it as visible.
  await page.locator('.la-vz-selection').first().waitFor({ state: 'attached' })
  await journey.picture('annotation')
  await journey.control('button', '源码').click()
  await journey.control('button', '下一段源码').click()
  // The source comes in pieces of 65,536 bytes counted from 1, so the second piece runs from 65537
  // to 131072.
  await footerShows(journey, '字节 65537–131072')
  await journey.picture('source')

  await show(journey, 'orchids.fasta')
  await journey.control('textbox', '筛选记录').fill('barbatum')
  await journey.control('combobox', '当前序列记录').selectOption({ index: 1 })
  await footerShows(journey, '类型不确定 · 592 字符')
  await journey.picture('orchids')
  await show(journey, 'proteins.faa')
  await footerShows(journey, '蛋白 · 340 aa')
  await journey.picture('protein')

  await show(journey, 'vector.dna')
  // Both maps need the sidebar's room too.
  await page.locator('.vrd-rail-toggle').click()
  await journey.control('img', '环形图谱').getByText('AmpR').waitFor()
  const row = page.locator('.la-vz-seqblock').first()
  // Drags backwards within one row, from its middle to its left edge, so the selection must start
  // at base 1. Its other end depends on the width of the letters and is left open in the check.
  await row.dragTo(row, { sourcePosition: { x: 200, y: 10 }, targetPosition: { x: 1, y: 10 } })
  await footerShows(journey, '选区 1–')
  await journey.picture('vector')
})

/** How much darker than white the canvas is on average, from 0 to 255. */
async function structureInk({ page }: Journey): Promise<number> {
  const picture = await page.locator('.fv-structure3d-canvas canvas').screenshot()
  // Uses the blue channel alone: a mean of 250 gives 5, a white canvas 0. If the channel is
  // missing, 255 stands in and the result is 0, which counts as nothing drawn.
  return 255 - ((await sharp(picture).stats()).channels[2]?.mean ?? 255)
}

// Without a graphics card each picture of a structure takes seconds.
test('structures, a paper and a table are drawn', { timeout: 300_000 }, async () => {
  const structures = {
    '1A8O.pdb': 'Tests/PDB/1A8O.pdb',
    '1LCD.cif': 'Tests/PDB/1LCD.cif',
    '1A80.pqr': 'Tests/PQR/1A80.pqr',
  }
  const { journey } = await aProjectWith({
    ...Object.fromEntries(Object.entries(structures).map(([name, path]) => [name, publishedFile(path)])),
    'tutorial.pdf': publishedFile('Doc/Tutorial.pdf'),
    'plates.csv': publishedFile('Tests/phenotype/SmallPlates.csv'),
  })
  const { page } = journey

  for (const name of Object.keys(structures)) {
    await openFile(journey, name)
    // The tab has to be current first, or the checks below could be met by the structure opened
    // before.
    await page.locator(`.vrd-file-tabs [aria-current][title="${name}"]`).waitFor()
    await page.locator('.fv-structure3d-overlay').waitFor({ state: 'detached' })
    // The overlay also counts as detached before it has appeared, so its absence proves little. A
    // canvas that stays white remains at 0 and fails here.
    await expect.poll(() => structureInk(journey), { timeout: 30_000 }).toBeGreaterThan(4)
    await journey.picture(name)
  }
  await show(journey, 'tutorial.pdf')
  await page.getByText('Tutorial and Cookbook').first().waitFor()
  await journey.picture('tutorial')
  await show(journey, 'plates.csv')
  await journey.control('cell', 'Plate Type').first().waitFor()
  await journey.picture('plates')
})

test('a sequence is still drawn after it is renamed, and again as a message’s attachment', async () => {
  const { journey, folder } = await aProjectWith({ 'plasmid.gb': publishedFile('Tests/GenBank/pBAD30.gb') })
  const { page } = journey
  await show(journey, 'plasmid.gb')
  await page.locator('[data-file-path="plasmid.gb"]').press('ContextMenu')
  await journey.control('menuitem', '重命名').click()
  await journey.control('textbox', '重命名').fill('pBAD30.gb')
  await page.keyboard.press('Enter')
  // Both marks must be on the same preview: it follows the file to its new name and draws it again
  // without being reopened.
  await page.locator('[data-previewed-path="pBAD30.gb"] [data-sequence-ready]').waitFor()

  await journey.chooseFiles([join(folder, 'pBAD30.gb')], () => journey.control('button', '添加附件').click())
  await journey.control('button', '移除附件 pBAD30.gb').waitFor()
  await sendMessage(journey, '你好')
  await page.locator('.vrd-turn').getByRole('button', { name: '预览附件 pBAD30.gb' }).click()
  // The prefix tells the attachment's preview from the project file of the same name, which was on
  // view until now.
  await page.locator('[data-previewed-path^="attachment:"] [data-sequence-ready]').waitFor()
})
