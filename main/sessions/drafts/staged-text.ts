// A staged file is sealed as the JSON text {"name", "type", "data"}, with its bytes in base64. Making or parsing that
// text whole would hold the main process for seconds, and take ten times the file's size.

import * as v from 'valibot'
import type { DraftFile } from '../../../common/drafts/index.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'

/** A multiple of three, so that the pieces' base64 joins without padding. */
const pieceBytes = 768 * KiB

/** It can't stand inside a name, whose quotes are escaped. */
const dataOpening = ',"data":"'
const dataClosing = '"}'

const headSchema = v.object({ name: v.string(), type: v.string() })
const wholeSchema = v.object({ ...headSchema.entries, data: v.string() })

export function* stagedTextOf({ name, type, bytes }: DraftFile): Iterable<string> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  yield JSON.stringify({ name, type }).slice(0, -1) + dataOpening
  for (let start = 0; start < buffer.length; start += pieceBytes)
    yield buffer.toString('base64', start, start + pieceBytes)
  yield dataClosing
}

export function parseStagedText(text: string): DraftFile {
  const { name, type, data } = v.parse(wholeSchema, JSON.parse(text))
  return { name, type, bytes: Buffer.from(data, 'base64') }
}

/** Decodes the text as it comes. The first piece must reach the beginning of the data. */
export class StagedTextReader {
  private readonly bytes: Buffer
  private length = 0
  private head?: string
  private undecoded = ''

  constructor(maxTextBytes: number) {
    this.bytes = Buffer.alloc(Math.ceil((maxTextBytes * 3) / 4))
  }

  take(piece: Buffer): void {
    let start = 0
    if (this.head === undefined) {
      const headEnd = Math.max(0, piece.indexOf(dataOpening))
      this.head = piece.toString('utf8', 0, headEnd)
      start = headEnd + dataOpening.length
    }
    const text = this.undecoded + piece.toString('latin1', start)
    // Whole groups of four, and never the closing: any piece may be the last.
    const end = Math.max(0, text.length - dataClosing.length) & ~3
    this.length += this.bytes.write(text.slice(0, end), this.length, 'base64')
    this.undecoded = text.slice(end)
  }

  /** Returns nothing when the text wasn't laid out as `stagedTextOf` does it. */
  finish(): DraftFile | undefined {
    const head = parseJson(`${this.head}}`)
    if (!v.is(headSchema, head) || this.undecoded !== dataClosing) return undefined
    return { name: head.name, type: head.type, bytes: this.bytes.subarray(0, this.length) }
  }
}
