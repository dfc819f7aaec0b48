/*
 * Indexes a SnapGene file by walking its packets, and later reads its one record from the
 * positions kept. Indexing holds only the places of DNA and feature packets, not their content.
 * When reading, the DNA goes through the scan first, because features are placed by the length it
 * has counted.
 */
import type { FileIndex, SnapgenePacket } from './file-index.ts'
import { type OpenFile, readBlocks } from './granted-file.ts'
import { type Features, maxAnnotations, maxHeaderBytes, type RecordFacts } from './record-facts.ts'
import type { ResidueScan } from './residue-scan.ts'
import { extractSnapgeneFeatures } from './snapgene-features.ts'

const signature = Buffer.from('\x09\x00\x00\x00\x0eSnapGene', 'latin1')
const fileHeaderBytes = 19
const packetHeaderBytes = 5
const packetTypes = { dna: 0, compressedDna: 1, features: 10 }
const maxPackets = 10_000

export function indexSnapgeneFile(file: OpenFile, fileName: string): FileIndex {
  if (file.size < fileHeaderBytes || !file.read(0, signature.length).equals(signature)) {
    throw new Error('不是有效的 SnapGene 文件。')
  }
  const packets: SnapgenePacket[] = []
  const diagnostics: string[] = []
  for (const packet of walkPackets(file)) {
    if (packet.type === packetTypes.dna || packet.type === packetTypes.features) packets.push(packet)
    if (packet.type === packetTypes.compressedDna) diagnostics.push('压缩序列数据包暂不支持解析。')
    // Only the packets kept count towards the limit, and the walk stops at the first one too many.
    if (packets.length > maxPackets) throw new Error('数据包数量超出本次解析预算。')
  }
  const summary = { id: 'record-0', name: fileName.replace(/\.dna$/i, ''), description: 'SnapGene' }
  return { entries: [{ summary, start: 0, end: file.size }], packets, diagnostics }
}

function* walkPackets(file: OpenFile): Generator<SnapgenePacket> {
  for (let offset = fileHeaderBytes; offset < file.size; ) {
    const header = file.read(offset, packetHeaderBytes)
    if (header.length < packetHeaderBytes) throw new Error('SnapGene 数据包头不完整。')
    // A header is one byte of type and four of size, the highest first. A packet at 19 with size 5
    // has its content at 24, and the next header is at 29. Even an empty packet moves on by 5, so
    // the walk ends.
    const packet = { type: header.readUInt8(0), start: offset + packetHeaderBytes, size: header.readUInt32BE(1) }
    offset = packet.start + packet.size
    // Checked before the yield, so that later reads can rely on a packet lying within the file.
    if (offset > file.size) throw new Error('SnapGene 数据包超出文件边界。')
    yield packet
  }
}

export function readSnapgeneRecord(file: OpenFile, packets: SnapgenePacket[], scan: ResidueScan): RecordFacts {
  const [dna, second] = packets.filter(({ type }) => type === packetTypes.dna)
  // The first byte holds flags, so a packet of size 1 has no residues.
  if (!dna || dna.size < 2) throw new Error('SnapGene 中没有可读取的 DNA 序列。')
  if (second) throw new Error('SnapGene 含多个 DNA 数据包，无法确定主序列。')
  // The lowest bit marks a circle; the other bits are left unread.
  const circular = (file.read(dna.start, 1).readUInt8(0) & 1) === 1
  for (const block of readBlocks(file, dna.start + 1, dna.start + dna.size)) {
    // Read as Latin-1, the byte A0 would pass for white space.
    scan.feed(block.toString('latin1').replaceAll('\xa0', '?'))
  }
  const featurePackets = packets.filter(({ type }) => type === packetTypes.features)
  const features = readFeatures(file, featurePackets, scan.length, circular)
  return { declaredKind: 'dna', topology: circular ? 'circular' : 'linear', ...features }
}

function readFeatures(file: OpenFile, packets: SnapgenePacket[], length: number, circular: boolean) {
  const all: Features = { annotations: [], annotationCount: 0 }
  const diagnostics: string[] = []
  for (const { start, size } of packets) {
    if (size > maxHeaderBytes) {
      diagnostics.push('注释 XML 超出 2 MiB 预算，序列仍可查看。')
      continue
    }
    // A failure costs only this packet's features: nothing is added until its XML has been read,
    // and the loop goes on.
    try {
      // Each block is copied before the next is read, so the result holds even if readBlocks uses
      // its buffer again.
      const bytes = Buffer.concat(Array.from(readBlocks(file, start, start + size), block => Buffer.from(block)))
      const found = extractSnapgeneFeatures(new TextDecoder().decode(bytes), length, circular)
      const kept = found.annotations.slice(0, maxAnnotations - all.annotations.length)
      // Ids go on from the features counted so far: after a packet of 1500, the next starts at
      // feature-1500. The count must therefore be raised after this line.
      all.annotations.push(...kept.map((each, index) => ({ ...each, id: `feature-${all.annotationCount + index}` })))
      all.annotationCount += found.annotationCount
    } catch (error) {
      diagnostics.push((error instanceof Error && error.message) || '注释读取失败。')
    }
  }
  return { ...all, diagnostics }
}
