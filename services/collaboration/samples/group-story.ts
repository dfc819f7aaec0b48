/*
 * Scripts a group chat as plain data: a list of days, each a list of messages in sending order.
 * Nothing is sent or stored here; whoever plays the lines turns speakers into accounts and sets
 * the times. The gene list drives both the two-day rounds and the archive of the last day, and the
 * figures are computed from the round's index, so the story is the same each time.
 */
import type { UploadedFile } from '../../http/body.ts'
import type { StickerName } from '../stickers/sticker-pack.ts'
import { cellPicture, gelPicture, microscopeTiff, pdf, textFile, zip } from './sample-files.ts'

export type Speaker = 'me' | 'zhou' | 'chen' | 'xu'

/** One message. */
export interface Line {
  by: Speaker
  text?: string
  /** With a text they are composed into one message; without, the one file is sent alone. */
  files?: UploadedFile[]
  /**
   * Wins over text and files: a line with a sticker is sent as the sticker alone.
   */
  sticker?: StickerName
  /**
   * Means the line before it on the same day, so it does nothing on a day's first line.
   */
  quotesPrevious?: true
  mentions?: Speaker
  pinned?: true
  comments?: [Speaker, string][]
}

/**
 * A gene's index is its round number. The closing text says twelve and names katG, so it must
 * change if this list does.
 */
const genes = ['sodA', 'katG', 'oxyR', 'soxS', 'ahpC', 'dps', 'fur', 'gorA', 'trxC', 'grxA', 'recA', 'rpoS']

/** The group's made-up work, day by day: a round for each of twelve knock-out strains, and then the results. */
export function groupStory(): Line[][] {
  // Each gene yields two days and flatMap removes one level of nesting, which makes 1 + 12 × 2 + 1
  // = 26 days.
  return [firstDay(), ...genes.flatMap(roundFor), lastDay()]
}

function firstDay(): Line[] {
  const protocol = [
    'Knock-out screen',
    '1. Colony PCR',
    '2. Growth curve',
    '3. Peroxide challenge',
    'A made-up sample.',
  ]
  return [
    { by: 'me', text: '建个群，敲除株筛选的进展和数据都发在这里。群里的内容都是虚构的示例。' },
    { by: 'chen', sticker: 'received' },
    { by: 'me', files: [pdf('敲除株筛选方案.pdf', protocol)], pinned: true },
    { by: 'xu', text: '酶标仪在这里预约：https://example.org/booking' },
    { by: 'me', text: '每周四下午三点组会，数据请在周三晚上之前发到群里。', pinned: true },
  ]
}

function roundFor(gene: string, round: number): Line[][] {
  // 5 and 13 share no factor, so twelve rounds get twelve different times from 26 to 38, all
  // slower than the wild type's 25. Round 3 gives 26 + 15 % 13 = 28.
  const doublingMinutes = 26 + ((round * 5) % 13)
  // Round 1 gives 29 and round 2 gives 46, on either side of the 35 that decides the verdict
  // below.
  const survivalPercent = 12 + ((round * 17) % 60)
  const checking: Line[] = [
    { by: 'chen', text: `Δ${gene} 的平板长出来了，挑了 7 个单克隆做菌落 PCR。` },
    { by: 'me', text: '记得带上野生型做对照。' },
    { by: 'chen', text: `带了，退火温度用的 ${55 + (round % 5)} ℃。` },
    { by: 'chen', text: `Δ${gene} 的电泳结果：`, files: [gelPicture(`${gene}-菌落PCR.png`, round + 1)] },
    { by: 'zhou', text: '条带大小是对的，可以送测序了。', quotesPrevious: true },
    { by: 'xu', text: `甘油菌已保存，在 -80 ℃ 冰箱第 ${1 + (round % 4)} 层。` },
    { by: 'me', sticker: round % 2 ? 'appreciate' : 'nice' },
  ]
  const measuring: Line[] = [
    { by: 'zhou', text: `今天测 Δ${gene} 的生长曲线，酶标仪我用到下午 ${3 + (round % 3)} 点。` },
    { by: 'xu', text: '好，你用完叫我一声。' },
    { by: 'zhou', files: [textFile(`${gene}-OD600.csv`, growthTable(doublingMinutes), 'text/csv')] },
    { by: 'zhou', text: `倍增时间约 ${doublingMinutes} 分钟，野生型是 25 分钟。` },
    { by: 'me', text: '过氧化氢处理之后呢？', quotesPrevious: true },
    { by: 'xu', text: `2 mM 处理 30 分钟，Δ${gene} 的存活率是 ${survivalPercent}%。` },
    { by: 'me', text: survivalPercent < 35 ? '差别很明显，再补两次生物学重复。' : '和野生型差不多，先放一放。' },
    { by: 'xu', sticker: 'yes' },
  ]
  return [checking, measuring]
}

function lastDay(): Line[] {
  const tables = Object.fromEntries(genes.map((gene, round) => [`生长曲线/${gene}.csv`, growthTable(26 + round)]))
  const views = [1, 2, 3].map(view => cellPicture(`视野${view}.png`, view))
  return [
    { by: 'xu', text: 'ΔkatG 的荧光染色，三个视野：', files: views },
    { by: 'xu', files: [microscopeTiff('katG-原始图像.tif', 4)] },
    { by: 'zhou', files: [zip('全部生长曲线.zip', { '说明.txt': '虚构的示例数据。', ...tables })] },
    {
      by: 'me',
      text: '十二株都做完了。下一步先做回补实验，还是先做转录组？',
      comments: [
        ['zhou', '先回补吧，排除极性效应。'],
        ['chen', '同意，质粒我这周就能构建好。'],
        ['me', '好，那就先回补。'],
      ],
    },
    { by: 'chen', files: [gelPicture('回补质粒酶切.png', 20)] },
    { by: 'zhou', text: '@林晓 组会的图能帮忙画一下吗？数据都在上面的压缩包里。', mentions: 'me' },
    { by: 'chen', sticker: 'cheer' },
  ]
}

function growthTable(doublingMinutes: number): string {
  const rows = Array.from({ length: 17 }, (_, index) => {
    // Logistic growth: it starts at 1.4 / 70 = 0.020 and levels off towards 1.4. With a doubling
    // time of 30, the second row is 1.4 / 35.5 = 0.039.
    const density = 1.4 / (1 + 69 * 2 ** (-(30 * index) / doublingMinutes))
    return `${30 * index},${density.toFixed(3)}`
  })
  return `${['minutes,od600', ...rows].join('\n')}\n`
}
