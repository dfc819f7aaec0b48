/** Why a patch can't be applied, in words that let the model write a better one. */
export class PatchError extends Error {
  override readonly name = 'PatchError'
}

interface HunkLine {
  sign: ' ' | '-' | '+'
  text: string
}

export interface Hunk {
  /** Lines of the file, in order, after which the hunk lies. */
  anchors: string[]
  lines: HunkLine[]
  atEndOfFile: boolean
}

export type FileEdit =
  | { type: 'add'; path: string; content: string }
  | { type: 'delete'; path: string }
  | { type: 'update'; path: string; moveTo?: string; hunks: Hunk[] }

const begin = '*** Begin Patch'
const end = '*** End Patch'
const endOfFile = '*** End of File'
const fileHeader = /^\*\*\* (Add|Delete|Update) File: *(\S.*?)\s*$/
const moveHeader = /^\*\*\* Move to: *(\S.*?)\s*$/
// Models that know unified diffs add line numbers, which are mostly wrong and never needed.
const hunkHeader = /^@@(?: -\d+(?:,\d+)? \+\d+(?:,\d+)? @@.*|(.*))$/

export function parsePatch(patch: string): FileEdit[] {
  const lines = patch.trim().split(/\r?\n/)
  if (lines[0]?.trim() !== begin) throw new PatchError(`The first line must be "${begin}".`)
  // Without its last line the patch may have been cut off, and half a file would be written as if it were whole.
  if (lines.length < 2 || lines.at(-1)?.trim() !== end) throw new PatchError(`The last line must be "${end}".`)
  const edits = sectionsOf(lines.slice(1, -1)).map(parseSection)
  if (edits.length === 0) throw new PatchError('The patch names no file.')
  return edits
}

interface Section {
  verb: string
  path: string
  body: string[]
}

function sectionsOf(lines: string[]): Section[] {
  const sections: Section[] = []
  for (const line of lines) {
    const [, verb, path] = line.match(fileHeader) ?? []
    const current = sections.at(-1)
    if (verb && path) sections.push({ verb, path, body: [] })
    else if (current) current.body.push(line)
    else if (line.trim()) {
      throw new PatchError(`Expected "*** Add File:", "*** Update File:" or "*** Delete File:", but found: ${line}`)
    }
  }
  return sections.map(section => ({ ...section, body: section.body.slice(0, section.body.findLastIndex(Boolean) + 1) }))
}

function parseSection({ verb, path, body }: Section): FileEdit {
  if (verb === 'Add') return { type: 'add', path, content: body.map(line => addedLine(path, line)).join('') }
  if (verb === 'Delete') {
    if (body.length > 0) throw new PatchError(`${path}: no lines may follow "*** Delete File:".`)
    return { type: 'delete', path }
  }
  const moveTo = body[0]?.match(moveHeader)?.[1]
  const hunks = parseHunks(path, body.slice(moveTo ? 1 : 0))
  if (hunks.length === 0 && !moveTo) throw new PatchError(`${path}: the update has no lines.`)
  return { type: 'update', path, moveTo, hunks }
}

function addedLine(path: string, line: string): string {
  if (line && !line.startsWith('+')) {
    throw new PatchError(`${path}: every line of a new file must begin with "+", but found: ${line}`)
  }
  return `${line.slice(1)}\n`
}

function parseHunks(path: string, body: string[]): Hunk[] {
  const emptyHunk = (): Hunk => ({ anchors: [], lines: [], atEndOfFile: false })
  let hunk = emptyHunk()
  const hunks = [hunk]
  for (const line of body) {
    const header = line.match(hunkHeader)
    if (header && hunk.lines.length > 0) {
      hunk = emptyHunk()
      hunks.push(hunk)
    }
    const anchor = header?.[1]?.trim()
    if (anchor) hunk.anchors.push(anchor)
    else if (line.trimEnd() === endOfFile) hunk.atEndOfFile = true
    else if (!header) hunk.lines.push(hunkLine(path, line))
  }
  return hunks.filter(({ lines }) => lines.length > 0)
}

function hunkLine(path: string, line: string): HunkLine {
  // The blank before an empty context line is easily lost.
  const sign = line[0] ?? ' '
  if (sign === ' ' || sign === '-' || sign === '+') return { sign, text: line.slice(1) }
  throw new PatchError(`${path}: every line of an update must begin with " ", "-", "+" or "@@", but found: ${line}`)
}
