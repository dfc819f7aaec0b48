/*
 * Builds made-up contents for sample shares: an answer with a picture, a folder tree, a paper with
 * its PDF and a plain exchange. The functions store their bytes as artifacts first, then refer to
 * them by the ids that `store` hands back, so an id in the messages, entries or papers has its
 * record in `files`. The results are partial and set just the fields that they need.
 */
import { gelPicture, pdf, textFile } from '../collaboration/samples/sample-files.ts'
import { newId } from '../store/tokens.ts'
import type { Artifacts } from './snapshots/artifacts.ts'
import type { Content, SharedEntry } from './snapshots/content.ts'
import { nameOf } from './snapshots/share-paths.ts'

const question = '看一下这张菌落 PCR 的胶图，哪些克隆是阳性？'
const answer = `**第 2 泳道起是 7 个候选克隆。** 条带较低的是敲除成功的克隆，较高的与野生型一致。

| 条带 | 预期大小 | 判断 |
| --- | --- | --- |
| 较高 | 2.6 kb | 野生型 |
| 较低 | 0.9 kb | Δ*katG* |

建议挑两个阳性克隆送测序，再做过氧化氢敏感性实验。`

export function answerWithPicture(artifacts: Artifacts): Partial<Content> {
  const picture = artifacts.store(gelPicture('菌落PCR.png', 3))
  // Without `as const` the kind would widen to string and no longer fit a shared part.
  const shown = { kind: 'image', artifact_id: picture.artifact_id } as const
  return {
    source_context: { conversation_title: '敲除株鉴定', project_name: '氧化应激' },
    files: [picture],
    messages: [
      { role: 'user', text: question, parts: [{ kind: 'text', text: question }] },
      { role: 'agent', text: answer, parts: [shown, { kind: 'text', text: answer }] },
    ],
  }
}

export function growthFolder(artifacts: Artifacts): Partial<Content> {
  const table = 'time_h,wild_type,katG\n0,0.05,0.05\n2,0.18,0.11\n4,0.62,0.29\n6,1.21,0.58\n8,1.64,0.97\n'
  // The path is the one source of a file's name: `nameOf(path)` replaces the name given to the
  // builder before the file is stored.
  const stored = Object.entries({
    '生长曲线/README.md': textFile('', '# 生长曲线\n\nLB，37 ℃，1 mM H₂O₂，每两小时测一次 OD600。\n'),
    '生长曲线/数据/od600.csv': textFile('', table, 'text/csv'),
    '生长曲线/数据/凝胶.png': gelPicture('', 5),
  }).map(([path, file]) => ({ path, file: artifacts.store({ ...file, name: nameOf(path) }) }))
  // Outer folder first, then the inner one, then the files, because a folder has to come before
  // what lies in it.
  const folders = ['生长曲线', '生长曲线/数据'].map((path): SharedEntry => ({ kind: 'directory', path }))
  const files = stored.map(({ path, file }): SharedEntry => ({ kind: 'file', path, artifact_id: file.artifact_id }))
  return { entries: [...folders, ...files], files: stored.map(({ file }) => file) }
}

export function paperWithPdf(artifacts: Artifacts): Partial<Content> {
  const title = 'OxyR senses peroxide within a minute'
  const file = artifacts.store(pdf('oxyr-kinetics.pdf', [title, 'A made-up sample, not a real paper.']))
  const paper = {
    id: newId('entry'),
    title,
    authors: ['A. Lindqvist', 'Y. Zhou'],
    year: 2023,
    journal: 'Sample Journal of Microbiology',
    abstract: 'Half of the regulator was oxidised thirty seconds after the addition of peroxide.',
    doi: '',
    pmid: '',
    pmcid: '',
    arxiv_id: '',
    artifact_ids: [file.artifact_id],
  }
  const { file_name: path, artifact_id } = file
  return { files: [file], entries: [{ kind: 'file', path, artifact_id }], literatures: [paper] }
}

export const shortAnswer: Partial<Content> = {
  messages: [
    { role: 'user', text: '上周的预实验该用多大浓度的过氧化氢？' },
    { role: 'agent', text: '先试 0.5、1 和 2 mM 三个浓度，再按存活率缩小范围。' },
  ],
}
