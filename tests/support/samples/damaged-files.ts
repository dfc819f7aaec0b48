/*
 * Fuzzes the file viewer with reproducible damage. `goodFiles` supplies intact samples by name,
 * `openDamagedFiles` takes one per seed, overwrites that file in the project folder with what
 * `damage` makes of it, and has the page open it through `openInPage`. The outcome comes back as a
 * string: `opened`, a sentence shown to the user, or a word for a failure. Whatever is not in
 * `soundOutcomes` is reported with its file and seed, and the same seed makes the same damage
 * again.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { seededRandom } from '../random.ts'
import { makePdf } from './make-pdf.ts'
import { publishedFile } from './published-files.ts'
import { dnaPacket, featuresPacket, makeSnapgene, randomBases } from './sequence-files.ts'

const opened = 'opened'

/** A worker that died or ran out of time has a sentence too, and that one is missing here on purpose. */
const soundOutcomes = [
  opened,
  '无法显示此图片。文件可能已损坏。',
  '该类文件暂时不支持显示。',
  '无法读取此 PDF。文件可能损坏或受密码保护。',
  '文件不是有效的 UTF-8 文本。',
  '文件为空，或没有有效的序列记录。',
  '文件头与扩展名不匹配；未识别为序列文件。',
  '记录包含不符合声明类型的字符，未删除或替换原序列。',
  '此记录只有标题，没有序列。',
  '不是有效的 SnapGene 文件。',
  'SnapGene 数据包头不完整。',
  'SnapGene 数据包超出文件边界。',
  'SnapGene 中没有可读取的 DNA 序列。',
]

export async function goodFiles(): Promise<Record<string, Buffer>> {
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="60"><circle cx="40" cy="30" r="25" fill="teal"/></svg>'
  const feature =
    '<Feature name="ori" directionality="1"><Segment range="20-180"/><Q name="note"><V text="高拷贝"/></Q></Feature>'
  // The place of a key decides which seeds fall on its file, so adding or moving an entry changes
  // what earlier seed numbers reproduce.
  return {
    'a.fasta': publishedFile('Doc/examples/m_cold.fasta'),
    'a.gb': publishedFile('Tests/GenBank/pBAD30.gb'),
    'a.dna': makeSnapgene(dnaPacket(randomBases(300)), featuresPacket(feature.repeat(3))),
    'a.pdf': makePdf(['小鼠体重', '方法']),
    'b.pdf': publishedFile('Doc/images/simple_chrom.pdf'),
    'a.csv': publishedFile('Tests/phenotype/SmallPlates.csv').subarray(0, 2000),
    'b.csv': Buffer.from(`样本,"备注, 说明"\r\n${'a,"一 ""二""\n三"\r\n'.repeat(20)}`),
    'a.png': await sharp(Buffer.from(drawing)).png().toBuffer(),
    'a.jpg': await sharp(Buffer.from(drawing)).jpeg().toBuffer(),
    'a.svg': Buffer.from(drawing),
  }
}

/** One to four faults: a changed byte or digit, a cut end, a lost stretch, a repeated one. */
function damage(good: Buffer, seed: number): Buffer {
  const random = seededRandom(seed)
  const below = (limit: number) => Math.floor(random() * limit)
  let bytes = good
  for (let faults = 1 + below(4); faults > 0; faults--) {
    const at = below(bytes.length)
    const end = at + 1 + below(64)
    // Each entry is what follows the first `at` bytes. The whole list is built for every fault, so
    // all its random draws happen whichever entry is picked, and a new draw here changes the
    // result of existing seeds. With `at` 10 and `end` 14, the fourth entry loses bytes 10 to 13
    // and the fifth puts up to 49 copies of them before the original.
    const replacements = [
      [Buffer.from([below(256)]), bytes.subarray(at + 1)],
      [Buffer.from(String(below(10 ** (1 + below(12))))), bytes.subarray(at + 1)],
      [],
      [bytes.subarray(end)],
      [...Array(below(50)).fill(bytes.subarray(at, end)), bytes.subarray(at)],
    ]
    bytes = Buffer.concat([bytes.subarray(0, at), ...(replacements[below(replacements.length)] ?? [])])
  }
  return bytes
}

/** Damages each file of a project that holds `goodFiles` in turn, and opens it from the tree. */
export async function openDamagedFiles(page: Page, folder: string, { firstSeed = 0, count = 0 }) {
  const files = Object.entries(await goodFiles())
  const run = { opened: 0, faults: [] as string[] }
  for (let seed = firstSeed; seed < firstSeed + count; seed++) {
    // With ten files, seed 23 takes index 3, `a.pdf`. Damage starts from the good bytes each time,
    // so it does not build up over the rounds.
    const [name, good] = files[seed % files.length] as [string, Buffer]
    await writeFile(join(folder, name), damage(good, seed))
    // The function is sent to the page as source text and cannot reach this module's constants,
    // hence `opened` travels as an argument.
    const outcome = await page.evaluate(openInPage, { name, opened })
    if (outcome === opened) run.opened++
    if (!soundOutcomes.includes(outcome)) run.faults.push(`${name}, seed ${seed}: ${outcome}`)
  }
  return run
}

/** Runs in the page, since the driver's own click would take longer than most files. */
async function openInPage({ name, opened }: Record<'name' | 'opened', string>) {
  function outcome() {
    const area = document.querySelector('.vrd-document-area')
    // Until the clicked file's tab is the current one, the area may still show the file before it.
    if (!area?.querySelector(`.vrd-file-tabs [aria-current][title="${name}"]`)) return undefined
    if (area.querySelector('[data-render-error]')) return 'the viewer threw'
    const sentence = area.querySelector('[role=alert] .vrd-notice-body, p[role=alert], .vrd-unsupported-file')
    if (sentence) {
      // Button labels would keep the text from matching `soundOutcomes`. They are removed from a
      // copy, which leaves the live page alone.
      const words = sentence.cloneNode(true) as Element
      for (const button of words.querySelectorAll('button')) button.remove()
      return words.textContent
    }
    const image = area.querySelector<HTMLImageElement>('.vrd-local-image img')
    // A broken image counts as `complete` too, but its natural width is 0.
    if (image?.complete && image.naturalWidth > 0) return opened
    return area.querySelector('.vrd-seq-map text, [data-pdf-ready], .vrd-data-table, .vrd-text-preview') && opened
  }
  document.querySelector<HTMLElement>(`[data-file-path="${name}"]`)?.click()
  const limit = performance.now() + 40_000
  // A null or undefined outcome means that nothing is settled yet, so the page is asked again
  // every 5 ms for up to 40 seconds.
  while (!outcome() && performance.now() < limit) await new Promise(resolve => setTimeout(resolve, 5))
  return outcome() ?? 'nothing was shown'
}
