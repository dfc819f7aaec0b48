import { crc32, deflateSync } from 'node:zlib'

// The samples are made inside one transaction, which can't wait for the image library.

export type Shade = (x: number, y: number) => number

export function greyPng(width: number, height: number, brightnessAt: Shade): Buffer {
  // Each row begins with the number of its filter, and 0 is none.
  const rows = Buffer.alloc(height * (width + 1))
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) rows[y * (width + 1) + x + 1] = level(brightnessAt(x, y), 255)
  }
  const header = Buffer.concat([bigEndian(width), bigEndian(height), Buffer.from([8, 0, 0, 0, 0])])
  const chunks = [pngChunk('IHDR', header), pngChunk('IDAT', deflateSync(rows)), pngChunk('IEND', Buffer.alloc(0))]
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...chunks])
}

/** As a microscope's camera writes it: grey, with 12 of 16 bits used. */
export function cameraTiff(width: number, height: number, brightnessAt: Shade): Buffer {
  const headerBytes = 8
  const pixels = Buffer.alloc(2 * width * height)
  for (let index = 0; index < width * height; index++) {
    pixels.writeUInt16LE(level(brightnessAt(index % width, Math.floor(index / width)), 4095), 2 * index)
  }
  // Width, height, bits, no compression, black is zero, where the pixels begin, rows in the strip, its size.
  const tags = { 256: width, 257: height, 258: 16, 259: 1, 262: 1, 273: headerBytes, 278: height, 279: pixels.length }
  const fields = Object.entries(tags).map(([tag, value]) => Buffer.concat([words(Number(tag), 4), longs(1, value)]))
  const head = [Buffer.from('II*\0'), longs(headerBytes + pixels.length)]
  return Buffer.concat([...head, pixels, words(fields.length), ...fields, longs(0)])
}

/** Text files by their paths, not compressed. */
export function storedZip(files: Record<string, string>): Buffer {
  const entries: Buffer[] = []
  const directory: Buffer[] = []
  for (const [path, text] of Object.entries(files)) {
    const name = Buffer.from(path)
    const data = Buffer.from(text)
    // Version 2.0, names in UTF-8, no compression, midnight of 1 January 1980.
    const facts = [words(20, 0x800, 0, 0, 0x21), longs(crc32(data), data.length, data.length), words(name.length, 0)]
    const place = [words(0, 0, 0), longs(0, lengthOf(entries))]
    directory.push(Buffer.concat([longs(0x02014b50), words(20), ...facts, ...place, name]))
    entries.push(Buffer.concat([longs(0x04034b50), ...facts, name, data]))
  }
  const counts = words(0, 0, entries.length, entries.length)
  const end = [longs(0x06054b50), counts, longs(lengthOf(directory), lengthOf(entries)), words(0)]
  return Buffer.concat([...entries, ...directory, ...end])
}

function level(brightness: number, brightest: number): number {
  return Math.round(Math.min(1, Math.max(0, brightness)) * brightest)
}

function pngChunk(type: string, data: Buffer): Buffer {
  const typed = Buffer.concat([Buffer.from(type), data])
  return Buffer.concat([bigEndian(data.length), typed, bigEndian(crc32(typed))])
}

const lengthOf = (buffers: Buffer[]) => buffers.reduce((sum, buffer) => sum + buffer.length, 0)
const words = (...values: number[]) => Buffer.from(values.flatMap(value => [value, value >>> 8]))
const longs = (...values: number[]) => words(...values.flatMap(value => [value, value >>> 16]))
const bigEndian = (value: number) => longs(value).reverse()
