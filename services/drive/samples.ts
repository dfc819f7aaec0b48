/*
 * Fills an account's drive with sample folders and shares two more from a colleague. Contents come
 * from constants and from a figure drawn out of the sample table. Everything passes through the
 * same Folders, Uploads and Grants objects that serve real requests, so names, quota records and
 * rights come about in the ordinary way.
 */
import { type ColleagueDependencies, ensureColleague } from '../account/sample-colleague.ts'
import { figureOf } from '../model/scripts/table-report/figure.ts'
import { sampleTable } from '../model/scripts/table-report/sample-table.ts'
import { asNumbers, parseTable } from '../model/scripts/table-report/table.ts'
import { samplePdf } from '../pdf/sample-pdf.ts'
import type { Drive } from './drive.ts'
import type { Permission } from './rights/access.ts'

interface SampleDependencies extends ColleagueDependencies {
  drive: Drive
}

type Files = Record<string, string | Uint8Array>

/**
 * The product starts with the forward primer and ends with the reverse complement of the reverse
 * one, ACACATGGCATGGATGAACTGTAA. Change one and the others have to follow.
 */
const primers = `>oxrA_F made-up forward primer
ATGGCTAGCAAAGGTGAAGAACTG
>oxrA_R made-up reverse primer
TTACAGTTCATCCATGCCATGTGT
>oxrA_amplicon made-up product
ATGGCTAGCAAAGGTGAAGAACTGCGTACCGATCTGGAAGCGCTGAAACAGGCGATTGAA
CGTCTGGGCTATGATGTGGTTGCGACCGCGGAAAACGGCCAGGAAACACATGGCATGGAT
GAACTGTAA
`

/**
 * Built once when the module loads, unlike the growth figure, which is drawn anew on each run.
 */
const protocol = samplePdf('Growth curves in a plate reader', [
  {
    heading: 'Preparation',
    text: 'Grow each strain overnight in 5 ml of medium at 37 C. Dilute to an optical density of 0.05 and fill three wells of 200 ul for each strain. Fill the outer wells with medium alone, since they lose the most water.',
  },
  {
    heading: 'Measurement',
    text: 'Shake continuously and read at 600 nm every hour for ten hours. Subtract the mean of the blank wells before fitting the exponential phase.',
  },
])

/**
 * Two rows per sample, the gene and its reference (内参). The knock-out's gene lies 35.2 - 18.1 =
 * 17.1 cycles above its reference, against 21.4 - 17.9 = 3.5 in the wild type.
 */
const quantification = `样本,基因,Ct
野生型,oxrA,21.4
野生型,内参,17.9
敲除株,oxrA,35.2
敲除株,内参,18.1
回补株,oxrA,20.8
回补株,内参,18.0
`

/** A few folders of the account's own, and two of a colleague: one to write in and one to read. */
export function addDriveSamples(dependencies: SampleDependencies, accountId: number): void {
  const { drive } = dependencies
  addFolder(drive, accountId, '实验数据', { '生长曲线.csv': sampleTable, '生长曲线.svg': growthFigure() })
  addFolder(drive, accountId, '序列', { 'oxrA 引物.fasta': primers })
  addFolder(drive, accountId, '实验方案', { '生长曲线测定.pdf': protocol })

  const colleagueId = ensureColleague(dependencies).id
  // The folder is made and filled before the right is given, because its id is an argument of the
  // change. The colleague owns it and may therefore share it.
  const share = (name: string, permission: Permission, files: Files) =>
    drive.grants.change(colleagueId, addFolder(drive, colleagueId, name, files), { userId: accountId, permission })
  share('课题组共享', 'write', { 'qPCR 结果.csv': quantification })
  share('仪器说明', 'read', { '酶标仪使用须知.txt': '使用前预热 15 分钟。\n用完取出孔板，并在登记本上签名。\n' })
}

/** Returns the folder's id. */
function addFolder({ folders, uploads }: Drive, accountId: number, name: string, files: Files): string {
  // No operationId is passed, so create draws a random one and each run counts as a new operation.
  const parentId = folders.create(accountId, { name }).id
  for (const [name, content] of Object.entries(files)) {
    uploads.saveFile(accountId, { name, bytes: Buffer.from(content), parentId })
  }
  return parentId
}

function growthFigure(): string {
  const table = parseTable(sampleTable, { isCut: false })
  // Columns for which asNumbers yields nothing drop out. Taking the first one apart proves to the
  // compiler that the list given to figureOf isn't empty.
  const [first, ...others] = table.columns.flatMap(column => asNumbers(column) ?? [])
  return first ? figureOf(table, [first, ...others]).svg : ''
}
