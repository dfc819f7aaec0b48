/*
 * Finds where the records of a FASTA or GenBank file begin and end, keeping just a short summary
 * of each. Lines that begin with a mark arrive alone from readLinesBounded, so a header can be
 * tested by itself. A new entry reaches to the end of the file until the next header cuts it
 * short.
 */
import type { SequenceRecordSummary } from '../../common/files/index.ts'
import type { OpenFile } from './granted-file.ts'
import { readLinesBounded } from './read-lines-bounded.ts'

export interface IndexEntry {
  summary: SequenceRecordSummary
  /**
   * Offsets in the file; end is exclusive, and equals the start of the next record if there is
   * one.
   */
  start: number
  end: number
}

export interface SnapgenePacket {
  type: number
  /** Of the payload. */
  start: number
  size: number
}

export interface FileIndex {
  entries: IndexEntry[]
  packets: SnapgenePacket[]
  diagnostics: string[]
}

const maxIndexedRecords = 20_000
const maxDescriptionLength = 2048

export const unrecognisedText = '文件头与扩展名不匹配；未识别为序列文件。'
/**
 * Stands for text that comes before any header, so that the file still gets an entry with an
 * error.
 */
const placeholder = { id: 'record-0', name: '无法识别的记录', description: '文件头无效', error: unrecognisedText }

const formats = {
  fasta: { marks: ['>'], recordStart: /^>/ },
  genbank: { marks: ['LOCUS', '//'], recordStart: /^LOCUS\s/ },
}

export function indexTextFile(file: OpenFile, format: keyof typeof formats): FileIndex {
  const { marks, recordStart } = formats[format]
  const entries: IndexEntry[] = []
  // True between a LOCUS line and its "//". If the next header or the end of the file comes first,
  // the record gets an error.
  let awaitsEndMark = false
  const endLastRecord = (end: number) => {
    const last = entries.at(-1)
    if (last) last.end = end
    if (last && awaitsEndMark) last.summary.error = '记录缺少 // 结束标记。'
  }

  for (const { text, position, lineStart, mark } of readLinesBounded(file, { start: 0, end: file.size }, marks)) {
    if (lineStart && recordStart.test(text)) {
      endLastRecord(position)
      // The last record was closed just above, so the 20000th ends properly where the 20001st
      // begins.
      if (entries.length === maxIndexedRecords) {
        return { entries, packets: [], diagnostics: ['记录索引达到 20000 条预算，其余记录未载入。'] }
      }
      entries.push({
        summary: summarise(entries.length, text.replace(recordStart, '')),
        start: position,
        end: file.size,
      })
      awaitsEndMark = format === 'genbank'
    } else if (mark === '//' && text.trim() === '//') {
      awaitsEndMark = false
    } else if (entries.length === 0 && text.trim()) {
      // Blank text at the top is passed over; a file with nothing else throws below.
      entries.push({ summary: placeholder, start: 0, end: file.size })
    }
  }
  if (entries.length === 0) throw new Error('文件为空，或没有有效的序列记录。')
  endLastRecord(file.size)
  return { entries, packets: [], diagnostics: [] }
}

function summarise(number: number, header: string): SequenceRecordSummary {
  // A slice keeps its whole block alive, and a thousand blocks are all the memory that the worker has.
  const description = structuredClone(header.trim().slice(0, maxDescriptionLength))
  // "seq1 human gene" is named seq1; an empty header gets the general name.
  return { id: `record-${number}`, name: description.split(/\s/, 1)[0] || '未命名记录', description }
}
