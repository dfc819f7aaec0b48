import { isAscii } from 'node:buffer'
import type { OpenFile } from './granted-file.ts'

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be'

export function detectTextEncoding(file: OpenFile): TextEncoding {
  const mark = file.read(0, 2).toString('hex')
  if (mark === 'fffe') return 'utf-16le'
  return mark === 'feff' ? 'utf-16be' : 'utf-8'
}

/**
 * A block ends with a whole line, so that no mark at a line's start is ever cut. Only a line that is longer than a
 * block is divided, between two characters. Byte order marks stay in the text, which keeps it as long as its bytes.
 */
export function* readTextBlocks(file: OpenFile, encoding: TextEncoding, start: number, end: number) {
  const decoder = new TextDecoder(encoding, { fatal: true, ignoreBOM: true })
  const findCut = encoding === 'utf-8' ? utf8Cut : (bytes: Buffer) => utf16Cut(bytes, encoding)
  for (let position = start; position < end; ) {
    const bytes = file.read(position, end - position)
    if (bytes.length === 0) return
    const block = bytes.subarray(0, (position + bytes.length < end && findCut(bytes)) || bytes.length)
    const text = encoding === 'utf-8' && isAscii(block) ? block.toString('latin1') : decode(decoder, block)
    yield { text, position }
    position += block.length
  }
}

function decode(decoder: InstanceType<typeof TextDecoder>, bytes: Buffer): string {
  try {
    return decoder.decode(bytes)
  } catch (cause) {
    throw new Error(`文件不是有效的 ${decoder.encoding.toUpperCase()} 文本。`, { cause })
  }
}

function utf8Cut(bytes: Buffer): number {
  const startsCharacter = (byte: number) => (byte & 0xc0) !== 0x80
  return bytes.lastIndexOf(10) + 1 || Math.max(0, bytes.findLastIndex(startsCharacter))
}

function utf16Cut(bytes: Buffer, encoding: TextEncoding): number {
  const unitBefore = (at: number) => (encoding === 'utf-16le' ? bytes.readUInt16LE(at - 2) : bytes.readUInt16BE(at - 2))
  const end = bytes.length - (bytes.length % 2)
  for (let at = end; at > 0; at -= 2) {
    if (unitBefore(at) === 10) return at
  }
  const endsWithHalfAPair = end > 0 && (unitBefore(end) & 0xfc00) === 0xd800
  return endsWithHalfAPair ? end - 2 : end
}
