import { type Hunk, PatchError } from './parse-patch.ts'

interface PatchedText {
  text: string
  /** The hunks as a unified diff, with the file's own lines and their true numbers. */
  diff: string
}

interface Line {
  text: string
  ending: string
}

const byteOrderMark = '\ufeff'

/** From strict to lenient. The first that fits anywhere decides. */
const comparisons = [(text: string) => text, (text: string) => text.trimEnd(), (text: string) => text.trim()]

/** Lines that no hunk changes keep their bytes, and so do the file's mark, its line endings and its last byte. */
export function applyHunks(path: string, original: string, hunks: Hunk[]): PatchedText {
  const mark = original.startsWith(byteOrderMark) ? byteOrderMark : ''
  const lines = splitLines(original.slice(mark.length))
  const ending = lines[0]?.ending || '\n'
  let result: Line[] = []
  const diff: string[] = []
  let position = 0

  for (const hunk of hunks) {
    const start = locate(path, lines, hunk, position)
    result = result.concat(lines.slice(position, start))
    diff.push(headerOf(hunk, start, result.length))
    position = start
    for (const { sign, text } of hunk.lines) {
      const line = (sign === '+' ? undefined : lines[position++]) ?? { text, ending }
      if (sign !== '-') result.push(line)
      diff.push(sign + line.text)
    }
  }

  const text = result
    .concat(lines.slice(position))
    .map(line => line.text + (line.ending || ending))
    .join('')
  return { text: mark + (lines.at(-1)?.ending === '' ? text.replace(/\r?\n$/, '') : text), diff: diff.join('\n') }
}

function splitLines(text: string): Line[] {
  return (text.match(/[^\n]*\n|[^\n]+/g) ?? []).map(line => {
    const ending = line.match(/\r?\n$/)?.[0] ?? ''
    return { text: line.slice(0, line.length - ending.length), ending }
  })
}

function headerOf({ lines }: Hunk, oldIndex: number, newIndex: number): string {
  const range = (index: number, without: string) => {
    const count = lines.filter(({ sign }) => sign !== without).length
    return `${count === 0 ? index : index + 1},${count}`
  }
  return `@@ -${range(oldIndex, '+')} +${range(newIndex, '-')} @@`
}

/** Where the hunk's first old line stands. */
function locate(path: string, lines: Line[], hunk: Hunk, from: number): number {
  const wanted = hunk.lines.filter(({ sign }) => sign !== '+').map(({ text }) => text)
  const anchor = findAnchors(path, lines, hunk.anchors, from)
  if (wanted.length === 0) return anchor === undefined || hunk.atEndOfFile ? lines.length : anchor + 1

  const first = Math.max(anchor ?? from, hunk.atEndOfFile ? lines.length - wanted.length : 0)
  const [place, second] = placesOf(lines, wanted, first)
  if (place === undefined) {
    throw new PatchError(`${path}: these lines were not found. Read the file again.\n${wanted.join('\n')}`)
  }
  // In a table of data many rows look alike, and changing the wrong one would go unnoticed.
  if (second !== undefined && anchor === undefined) {
    throw new PatchError(
      `${path}: these lines stand both at line ${place + 1} and at line ${second + 1}. ` +
        `Add context lines, or name a line above them after "@@".\n${wanted.join('\n')}`,
    )
  }
  return place
}

function findAnchors(path: string, lines: Line[], anchors: string[], from: number): number | undefined {
  let found: number | undefined
  for (const anchor of anchors) {
    found = placesOf(lines, [anchor], found === undefined ? from : found + 1)[0]
    if (found === undefined) throw new PatchError(`${path}: the line named after "@@" was not found: ${anchor}`)
  }
  return found
}

/** The first two places, which is enough to tell whether there is exactly one. */
function placesOf(lines: Line[], wanted: string[], from: number): number[] {
  for (const normal of comparisons) {
    const have = lines.map(line => normal(line.text))
    const want = wanted.map(normal)
    const places: number[] = []
    for (let index = from; index + want.length <= have.length && places.length < 2; index++) {
      if (want.every((text, offset) => text === have[index + offset])) places.push(index)
    }
    if (places.length > 0) return places
  }
  return []
}
