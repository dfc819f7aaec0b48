import type { Drive } from '../drive/drive.ts'
import { samplePdf } from '../pdf/sample-pdf.ts'
import type { LabelKind } from './labels.ts'
import type { Papers } from './papers.ts'

interface SamplePaper {
  title: string
  authors: string
  year: number
  abstract: string
  collection: keyof typeof journals
  tags?: string[]
  pdf?: string
  isFavorite?: boolean
}

const journals = {
  氧化应激: 'Sample Journal of Microbiology',
  实验方法: 'Sample Methods',
  转录组: 'Sample Genomics Letters',
}

const samples: SamplePaper[] = [
  {
    title: '细菌氧化应激反应研究进展',
    authors: '陈默;许知',
    year: 2019,
    abstract: '综述细菌感知过氧化物的几类调控因子及其靶基因。',
    collection: '氧化应激',
    tags: ['综述'],
  },
  {
    title: 'Edge effects in 96-well growth assays',
    authors: 'M. Okafor;L. Berg',
    year: 2020,
    abstract: 'Outer wells lost a tenth of their volume in ten hours, which raised their apparent density.',
    collection: '实验方法',
  },
  {
    title: 'How many replicates does a bacterial transcriptome need?',
    authors: 'S. Ito;P. Novak',
    year: 2020,
    abstract: 'Four biological replicates recovered most of the genes that twelve found.',
    collection: '转录组',
    tags: ['统计'],
  },
  {
    title: 'Catalase activity across growth phases',
    authors: 'R. Silva',
    year: 2021,
    abstract: 'Activity rose fivefold on entry into stationary phase.',
    collection: '氧化应激',
  },
  {
    title: '实时定量 PCR 内参基因的筛选',
    authors: '何晴;周远',
    year: 2021,
    abstract: '比较八个候选内参基因在三种胁迫条件下的表达稳定性。',
    collection: '实验方法',
    tags: ['待读'],
  },
  {
    title: 'Normalising counts when most genes change',
    authors: 'A. Haddad;J. Moreau',
    year: 2022,
    abstract: 'Spike-in controls revealed a global shift that scaling by library size had hidden.',
    collection: '转录组',
    tags: ['统计'],
    pdf: 'Haddad 2022.pdf',
  },
  {
    title: 'Scarless deletions in two days',
    authors: 'K. Lindqvist;Y. Tan',
    year: 2022,
    abstract: 'A counter-selection marker shortens the making of deletion strains.',
    collection: '实验方法',
  },
  {
    title: 'Small RNAs of the peroxide response',
    authors: 'D. Reyes;F. Zhou',
    year: 2023,
    abstract: 'Eleven small RNAs were induced within five minutes of exposure.',
    collection: '转录组',
    tags: ['待读'],
  },
  {
    title: 'Iron storage and survival under oxidative stress',
    authors: 'N. Petrova;H. Kim',
    year: 2023,
    abstract: 'A review of how cells keep free iron low while peroxide is present.',
    collection: '氧化应激',
    tags: ['综述'],
  },
  {
    title: 'Fitting lag time and growth rate from noisy curves',
    authors: 'T. Walsh;Q. Liu',
    year: 2024,
    abstract: 'A sliding window on log densities was more robust than a fitted logistic model.',
    collection: '实验方法',
    tags: ['统计'],
    pdf: 'Walsh 2024.pdf',
    isFavorite: true,
  },
  {
    title: 'Batch effects in time-course sequencing',
    authors: 'E. Costa',
    year: 2024,
    abstract: 'Preparing libraries in random order separated time from batch.',
    collection: '转录组',
  },
  {
    title: 'The regulator oxrA shortens recovery from peroxide',
    authors: 'X. Lin;Y. Zhou;G. Meyer',
    year: 2025,
    abstract: 'Cells without oxrA grew at half the rate after exposure, and a plasmid copy restored growth.',
    collection: '氧化应激',
    tags: ['待读'],
    pdf: 'Lin 2025.pdf',
    isFavorite: true,
  },
]

const laterSections = [
  {
    heading: 'Methods',
    text: 'Cultures were grown in three biological replicates and sampled every hour. Each measurement was corrected by its blank, and conditions were compared by their means with 95 percent confidence intervals.',
  },
  {
    heading: 'Discussion',
    text: 'The effect was the same in all replicates. Whether it holds in other media and strains remains to be tested.',
  },
]

interface SampleDependencies {
  drive: Drive
  papers: Papers
}

/** A dozen made-up papers. The PDFs that some of them have lie in a folder of the drive. */
export function addLiteratureSamples({ drive, papers }: SampleDependencies, accountId: number): void {
  const parentId = drive.folders.create(accountId, { name: '文献' }).id
  const labelId = (kind: LabelKind, name: string) =>
    (
      papers.labels.list(accountId, kind).find(label => label.name === name) ??
      papers.labels.create(accountId, kind, name)
    ).id

  for (const [
    index,
    { title, authors, year, abstract, collection, tags = [], pdf, isFavorite = false },
  ] of samples.entries()) {
    const identifiers = { doi: `10.5555/sample.${year}.${index + 1}`, pmid: '', pmcid: '', arxiv_id: '' }
    const journal = journals[collection]
    const id = papers.create(accountId, { title, authors: authors.split(';'), year, abstract, journal, ...identifiers })
    papers.setFavorite(id, isFavorite)
    papers.labels.assign(accountId, id, {
      collections: [labelId('collections', collection)],
      tags: tags.map(tag => labelId('tags', tag)),
    })
    if (!pdf) continue
    const bytes = samplePdf(title, [{ heading: 'Abstract', text: abstract }, ...laterSections])
    papers.files.link(accountId, id, drive.uploads.saveFile(accountId, { name: pdf, bytes, parentId }).id)
  }
}
