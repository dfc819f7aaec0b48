/*
 * Checks SequenceFileReader from end to end on real files in temporary folders. Samples are
 * written through aReader, which pairs each file with its current version and hands back a reader.
 * Tables of cases then cover what is indexed, refused and read, and longer tests cover block
 * edges, source pages, searches, selections, budgets and files that change after they were opened.
 * Messages are matched by a part of their text in the refusals and in full in most diagnostics.
 */
import { mkdir, rename, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sequenceFileVersion, sequenceFormatOf } from '../../common/files/index.ts'
import {
  dnaPacket,
  featuresPacket,
  makeFasta,
  makeGenbank,
  makeSnapgene,
  randomBases,
} from '../../tests/support/samples/sequence-files.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { blockBytes } from './granted-file.ts'
import { SequenceFileReader } from './sequence-file-reader.ts'

/**
 * The version is taken after the write, since the reader answers only while the file still matches
 * it. Pass a folder to reuse it for several files or to change it later; without one, a new folder
 * is made. A name that gives no format is read as FASTA.
 */
async function aReader(name: string, content: string | Buffer, folder?: string) {
  const path = join(folder ?? (await temporaryFolder()), name)
  await writeFile(path, content)
  const version = sequenceFileVersion(await stat(path, { bigint: true }))
  return new SequenceFileReader({ path, name, format: sequenceFormatOf(name) ?? 'fasta', version })
}

async function firstRecord(name: string, content: string | Buffer) {
  return (await (await aReader(name, content)).record('record-0')).record
}

/**
 * The byte order mark is part of the text, so swap16 below turns it round with the rest and gives
 * a valid big-endian file.
 */
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le')
const encodings = [
  ['UTF-8', (text: string) => Buffer.from(`\uFEFF${text}`)],
  ['UTF-16 LE', utf16],
  ['UTF-16 BE', (text: string) => utf16(text).swap16()],
] as const
const genbank = makeGenbank({ residues: 'ACGT' })
/**
 * A string pattern replaces the first match only, which here takes away the end mark.
 */
const unended = genbank.replace('//\n', '')
const noEndMark = { error: '记录缺少 // 结束标记。' }

// toMatchObject also compares the length of arrays, so each case fixes the number of records. A
// ">" inside a line opens no record, text before the first header becomes a record of its own, and
// a byte order mark before a later ">" does not hide it. In the GenBank case the first and third
// records lack their end mark, and the whole one between them must not get the error.
test.each([
  [
    'a.fa',
    '\n>seq1 more words\nAC>G\n>\nT',
    [{ name: 'seq1', description: 'seq1 more words' }, { name: '未命名记录' }],
  ],
  [
    'a.fa',
    'notes\n>a\nAC',
    [
      { id: 'record-0', name: '无法识别的记录' },
      { id: 'record-1', name: 'a' },
    ],
  ],
  ['a.fa', '>a\nAC\n\uFEFF>b\nAC', [{ name: 'a' }, { name: 'b' }]],
  ['a.gb', unended + genbank + unended, [noEndMark, expect.not.objectContaining(noEndMark), noEndMark]],
  ['pUC.DNA', makeSnapgene(), [{ name: 'pUC', description: 'SnapGene' }]],
])('%s is indexed (%#)', async (name, content, records) => {
  expect((await (await aReader(name, content)).index()).records).toMatchObject(records)
})

// One record more than the budget is written. The last one kept must have length 2, which shows
// that it stops at the next header and does not take in the rest of the file.
test('the index ends at 20,000 records, and the last one where the next begins', async () => {
  const reader = await aReader('a.fna', '>a\nAC\n'.repeat(20_001))
  expect((await reader.index()).records).toHaveLength(20_000)
  expect((await reader.record('record-19999')).record).toMatchObject({
    length: 2,
    diagnostics: ['记录索引达到 20000 条预算，其余记录未载入。'],
  })
})

// Byte 0xff can't occur in UTF-8. "Ł" is U+0141, whose low byte is that of "A", so it would pass
// if characters were cut down to one byte. In the SnapGene cases, dropping one byte leaves the
// last packet longer than the file, 4 extra bytes are one short of a packet header, and 10,001
// packets are one above the limit.
test.each([
  ['a.fa', ' \n\n', '文件为空'],
  ['a.fa', Buffer.from([62, 97, 10, 0xff]), '文件不是有效的 UTF-8 文本。'],
  ['a.fa', 'ACGT', '文件头与扩展名不匹配'],
  ['a.fa', '>a\n', '此记录只有标题'],
  ['a.fa', '>a\nAC-GT', '不符合声明类型'],
  ['a.fa', '>a\nŁCGT', '不符合声明类型'],
  ['a.fa', '>a\n1 ACGT', '不符合声明类型'],
  ['a.fna', '>a\nACGU', '不符合声明类型'],
  ['a.frn', '>a\nACGTU', '不符合声明类型'],
  ['a.dna', '>a\nACGTACGTACGTACGTACGT', '不是有效的 SnapGene'],
  ['a.dna', makeSnapgene(dnaPacket('ACGT')).subarray(0, -1), '超出文件边界'],
  ['a.dna', Buffer.concat([makeSnapgene(), Buffer.alloc(4)]), '数据包头不完整'],
  ['a.dna', makeSnapgene(...Array(10_001).fill([10, ''])), '数据包数量超出'],
  ['a.dna', makeSnapgene([1, 'packed']), '没有可读取的 DNA'],
  ['a.dna', makeSnapgene(dnaPacket('A'), dnaPacket('C')), '多个 DNA 数据包'],
])('%s is refused (%#)', async (name, content, message) => {
  // Reading a record builds the index first, so a refusal from either step shows up here.
  await expect(firstRecord(name, content)).rejects.toThrow(message)
})

// Lower case comes out as upper case, comment lines and even the wide space U+3000 are left out,
// and "//" ends a FASTA record, so the "--" after it is not refused. The name sgRNA-linear must
// change neither kind nor topology. The last feature packet is one byte above 2 MiB: it is passed
// over with a diagnostic and the sequence is still read.
test.each([
  [
    'a.fa',
    '>a\r\nac\r\n;note\r\ng\u3000t',
    { sequence: 'ACGT', kind: 'ambiguous', diagnostics: [expect.stringContaining('未确定')] },
  ],
  ['a.fa', '>a\nMKV*\n//\n--', { sequence: 'MKV*', kind: 'protein', topology: 'unknown' }],
  ['a.FAA', '>a\nACGT', { kind: 'protein' }],
  ['a.frn', '>a\nACGT', { sequence: 'ACGT', kind: 'rna' }],
  ['a.gb', makeGenbank({ residues: 'ACGT', molecule: 'mRNA' }), { sequence: 'ACGT', kind: 'rna', topology: 'unknown' }],
  [
    'a.gb',
    makeGenbank({ name: 'sgRNA-linear', residues: 'AC', molecule: 'DNA circular' }),
    { kind: 'dna', topology: 'circular' },
  ],
  ['a.gb', genbank.replace('4 bp', '4 aa'), { kind: 'protein', topology: 'linear', diagnostics: [] }],
  ['a.gb', unended.replace('4 bp', '9 bp'), { diagnostics: [noEndMark.error, '声明长度 9 与读取长度 4 不一致。'] }],
  [
    'a.dna',
    makeSnapgene([1, ''], dnaPacket('acgt', false)),
    { topology: 'linear', diagnostics: ['压缩序列数据包暂不支持解析。'] },
  ],
  [
    'a.dna',
    makeSnapgene(dnaPacket('A'), [10, '<a>'], [10, ' '.repeat(2 ** 21 + 1)]),
    { diagnostics: ['SnapGene 注释 XML 无效。', '注释 XML 超出 2 MiB 预算，序列仍可查看。'] },
  ],
])('%s is read (%#)', async (name, content, expected) => {
  expect(await firstRecord(name, content)).toMatchObject(expected)
})

// The filler and its newline end so that the tail starts `before` units ahead of the block's end.
// With 0 the tail opens the next block; with 25 the edge falls 7 units into the second record, as
// ORIGIN, the residues and the end mark take 7, 8 and 3 units. Every place within the marks is
// thus tried.
test.each(encodings)('in %s, a mark is found wherever a block ends', async (_, encode) => {
  const folder = await temporaryFolder()
  // The byte order mark is in both lengths and cancels out, leaving 1 byte for UTF-8 and 2 for
  // UTF-16.
  const unitBytes = encode('ab').length - encode('a').length
  const tail = `ORIGIN\n 1 acgt\n//\n${makeGenbank({ name: '第二', residues: 'GG' })}`
  for (let before = 0; before < 26; before++) {
    const head = 'LOCUS a 4 bp DNA\nCOMMENT 质粒\n'
    const filler = ' '.repeat((blockBytes - encode(head).length) / unitBytes - before - 1)
    const reader = await aReader('a.gb', encode(`${head}${filler}\n${tail}`), folder)
    expect((await reader.record('record-0')).record).toMatchObject({ sequence: 'ACGT', diagnostics: [] })
    expect((await reader.record('record-1')).record).toMatchObject({ name: '第二', sequence: 'GG' })
  }
})

// The title takes 160,000 bytes in each encoding, and the comment line must be left out over its
// whole length, even where it is divided. The window at 145,000 holds the last 5,000 residues.
test.each(encodings)('in %s, lines may be longer than a block', async (_, encode) => {
  const bases = randomBases(150_000)
  const reader = await aReader('a.fna', encode(`>a ${'🧬'.repeat(40_000)}\n;${bases}\n${bases}\n>b\nAC`))
  const { record } = await reader.record('record-0', 145_000)
  expect(record).toMatchObject({ length: 150_000, sequence: bases.slice(145_000) })
  expect(record.description).toHaveLength(2048)
  expect(await reader.source('record-1')).toMatchObject({ text: '>b\nAC' })
})

// In UTF-16 the mark and ">a" with its newline take 8 bytes, and "AC" with its newline 6, so the
// first record is 14 bytes long and offset 9 goes back to 8. In the second, 999 is held to the
// last byte, 9, and then goes back to 8.
test('source pages stay in their record and on whole units', async () => {
  const reader = await aReader('a.fa', utf16('>a\nAC\n>b\nGT'))
  expect(await reader.source('record-0', 9)).toEqual({ text: 'AC\n', offset: 8, total: 14 })
  expect(await reader.source('record-1', 999)).toEqual({ text: 'T', offset: 8, total: 10 })
  await expect(reader.source(undefined)).rejects.toThrow('记录不存在')
})

// The lookahead matches without using up text, so overlapping hits count too: AAAAA holds AAAA at
// 0 and 1. For the circle, query.length - 1 residues are repeated at the end, which finds each hit
// through the origin once. Only the first 1000 hits are returned, with a flag when there are more.
test('a search finds what a plain one would, across lines, blocks and the origin', async () => {
  const residues = randomBases(140_000)
  const linear = await aReader('a.fa', makeFasta('a', residues))
  const circular = await aReader('a.gb', makeGenbank({ residues, molecule: 'DNA circular' }))
  const acrossOrigin = residues.slice(-3) + residues.slice(0, 4)
  for (const query of ['A', 'AAAA', acrossOrigin, residues.slice(62_000, 66_096)]) {
    for (const [reader, text] of [
      [linear, residues],
      [circular, residues + residues.slice(0, query.length - 1)],
    ] as const) {
      const all = Array.from(text.matchAll(new RegExp(`(?=${query})`, 'g')), match => match.index)
      const { search } = await reader.record('record-0', 0, query.toLowerCase())
      expect(search).toEqual({ matches: all.slice(0, 1000), truncated: all.length > 1000 })
    }
  }
})

// From 14,990 to 10 is 10 residues on each side of the origin, and 5000 to 15,000 is exactly the
// longest selection allowed. A start of 15,000 equals the length and is refused while the record
// is read, before the checks on the selection.
test('a selection is at most a window long, and only a circle has one through its origin', async () => {
  const residues = randomBases(15_000)
  const reader = await aReader('a.gb', makeGenbank({ residues, molecule: 'DNA circular' }) + makeGenbank({ residues }))
  expect(await reader.selection('record-0', 14_990, 10)).toBe(residues.slice(-10) + residues.slice(0, 10))
  expect(await reader.selection('record-1', 5000, 15_000)).toBe(residues.slice(5000))
  for (const [start, end, message] of [
    [14_990, 10, '线性序列'],
    [0, 10_001, '最多复制'],
    [5, 5, '无效选区'],
    [14_990, 15_001, '无效选区'],
    [15_000, 1, '区间超出'],
  ] as const) {
    await expect(reader.selection('record-1', start, end)).rejects.toThrow(message)
  }
})

// The two packets stand on either side of the DNA and hold 1500 features each. All of the first
// and 500 of the second are kept, so the ids must run on to feature-1999.
test('features beyond the budgets are counted and told of', async () => {
  const packet = featuresPacket('<Feature><Segment range="1-2"/></Feature>'.repeat(1500))
  const snapgene = await firstRecord('a.dna', makeSnapgene(packet, dnaPacket('ACGT'), packet))
  expect(snapgene.annotations.at(-1)?.id).toBe('feature-1999')
  expect(snapgene.diagnostics).toEqual(['共 3000 个注释，本次详情最多载入 2000 个。'])

  // Each feature takes more than 4,000 characters, so about 4 million meet a budget of 2,097,152
  // and roughly half are lost. The sequence after the cut header must still be read.
  const features = Array(1000).fill(['gene', '1..4', `/note="${'x'.repeat(4000)}"`])
  const cut = await firstRecord('a.gb', makeGenbank({ residues: 'ACGT', features }))
  expect(cut.annotationCount).toBeLessThan(520)
  expect(cut).toMatchObject({ length: 4, diagnostics: ['注释头超过 2 MiB，部分注释未载入。'] })
})

// The index is read before the change, so a kept index must not be given out unchecked. In the
// last case the file itself stays as it was and only its folder is reached through a link.
test.each([
  ['rewritten', (folder: string) => writeFile(join(folder, 'a.fa'), '>other\nAC')],
  ['a link', (folder: string) => turnIntoLink(join(folder, 'a.fa'))],
  ['behind a link', turnIntoLink],
])('a file that is %s now gives no answer, not even its index', async (_, change) => {
  const folder = join(await temporaryFolder(), 'docs')
  await mkdir(folder)
  const reader = await aReader('a.fa', '>a\nAC', folder)
  await reader.index()
  await change(folder)
  await expect(reader.index()).rejects.toThrow('文件已变化，请重新打开。')
  await expect(reader.source('record-0')).rejects.toThrow('文件已变化，请重新打开。')
})

/**
 * The move comes first because symlink fails on a path that exists. The old path then still leads
 * to the same content.
 */
async function turnIntoLink(path: string) {
  await rename(path, `${path}.moved`)
  await symlink(`${path}.moved`, path)
}
