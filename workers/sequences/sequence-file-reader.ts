/*
 * Answers questions about one sequence file: its index, a window of a record with search hits, a
 * selection, or a page of source text. Each answer starts from the index, which is built on first
 * use, and finds its entry by id. The file is then opened again through withGrantedFile for the
 * entry's content. Residues pass through a ResidueScan, from which both the record and the hits
 * are taken.
 */
import {
  type SequenceAnswers,
  type SequenceIndex,
  type SequenceSourcePage,
  type SequenceWorkerData,
  sequenceSourcePageBytes,
  sequenceWindowLength,
} from '../../common/files/index.ts'
import { describeRecord } from './describe-record.ts'
import { type FileIndex, type IndexEntry, indexTextFile, unrecognisedText } from './file-index.ts'
import { type OpenFile, verifyGrantedFile, withGrantedFile } from './granted-file.ts'
import { ResidueScan } from './residue-scan.ts'
import { indexSnapgeneFile, readSnapgeneRecord } from './snapgene-file.ts'
import { detectTextEncoding } from './text-blocks.ts'
import { readFastaRecord, readGenbankRecord } from './text-records.ts'

type RecordId = string | undefined

/** Reads one granted file. It keeps the index and nothing else: every other answer reads its record again. */
export class SequenceFileReader {
  private fileIndex: FileIndex | undefined

  constructor(private readonly grant: SequenceWorkerData) {}

  get version(): string {
    return this.grant.version
  }

  async index(): Promise<SequenceIndex> {
    // A kept index would otherwise be given out without touching the file, even after a change. On
    // the first call, building it opens the file through withGrantedFile.
    if (this.fileIndex) await verifyGrantedFile(this.grant)
    const { entries, diagnostics } = await this.indexed()
    return { records: entries.map(entry => entry.summary), diagnostics }
  }

  async record(recordId: RecordId, offset = 0, query = ''): Promise<Pick<SequenceAnswers, 'record' | 'search'>> {
    const entry = await this.entry(recordId)
    // Such an entry is listed and its source can be read, but it has no residues to show. Other
    // errors, such as a missing end mark, don't stop the reading.
    if (entry.summary.error === unrecognisedText) throw new Error(unrecognisedText)
    const index = await this.indexed()
    const scan = new ResidueScan(offset, query)
    const facts = await withGrantedFile(this.grant, file => this.scanRecord(file, index, entry, scan))
    const diagnostics = [...index.diagnostics, ...facts.diagnostics]
    const record = describeRecord(entry.summary, { ...facts, diagnostics }, scan)
    return { record, search: scan.matches(record.topology === 'circular') }
  }

  /** An `end` below `start` runs through the origin. */
  async selection(recordId: RecordId, start: number, end: number): Promise<string> {
    // The window begins at `start`, so the checks below need only the end and the size.
    const { sequence, length, topology } = (await this.record(recordId, start)).record
    if (end > length || end === start) throw new Error('无效选区。')
    // With length 15,000, from 14,990 to 10 is 15,000 - 14,990 + 10 = 20.
    const size = end > start ? end - start : length - start + end
    if (size > sequenceWindowLength) throw new Error('本次最多复制 10000 个字符。')
    if (end > start) return sequence.slice(0, size)
    if (topology !== 'circular') throw new Error('线性序列不能跨原点选择。')
    // The size limit ensures that the first window reached the origin; the rest comes from a
    // second window at 0.
    return sequence + (await this.record(recordId)).record.sequence.slice(0, end)
  }

  async source(recordId: RecordId, requestedOffset = 0): Promise<SequenceSourcePage> {
    if (this.grant.format === 'snapgene') throw new Error('SnapGene 是二进制文件，不提供文本源码。')
    const { start, end } = await this.entry(recordId)
    return withGrantedFile(this.grant, file => {
      const encoding = detectTextEncoding(file)
      const total = end - start
      // Offsets count bytes from the record's start. One beyond the end gives the last byte or
      // unit, and in UTF-16 an odd one goes back by 1 to keep units whole.
      const clamped = Math.min(requestedOffset, total - 1)
      const offset = encoding === 'utf-8' ? clamped : clamped - (clamped % 2)
      const bytes = file.read(start + offset, Math.min(sequenceSourcePageBytes, total - offset))
      return { text: new TextDecoder(encoding).decode(bytes), offset, total }
    })
  }

  private async entry(recordId: RecordId): Promise<IndexEntry> {
    const entry = (await this.indexed()).entries.find(({ summary }) => summary.id === recordId)
    if (!entry) throw new Error('记录不存在，请重新选择。')
    return entry
  }

  private async indexed(): Promise<FileIndex> {
    const { format, name } = this.grant
    // The field is set only once indexing succeeds, so a failed attempt is made again on the next
    // call.
    this.fileIndex ??= await withGrantedFile(this.grant, file =>
      format === 'snapgene' ? indexSnapgeneFile(file, name) : indexTextFile(file, format),
    )
    return this.fileIndex
  }

  private scanRecord(file: OpenFile, { packets }: FileIndex, entry: IndexEntry, scan: ResidueScan) {
    switch (this.grant.format) {
      case 'fasta':
        return readFastaRecord(file, entry, scan, this.grant.name)
      case 'genbank':
        return readGenbankRecord(file, entry, scan)
      case 'snapgene':
        return readSnapgeneRecord(file, packets, scan)
    }
  }
}
