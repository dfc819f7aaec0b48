import { charsetOf } from './local-preview/resource-rules.ts'

/** Ten thousand take about a second, in which the window does nothing else. */
const mostDrawnElements = 200_000
/** More than any drawing has, and few enough for the stack. */
const deepestNesting = 1000

const token = new RegExp(
  [
    String.raw`<!--.*?(?:-->|$)|<!\[CDATA\[.*?(?:\]\]>|$)`,
    String.raw`<(?<closing>/)?(?:[\w-]+:)?(?<name>[\w-]+)(?![\w-])(?<attributes>(?:"[^"<]*"|'[^'<]*'|[^"'<>])*)>`,
  ].join('|'),
  'gs',
)
const idAttribute = /\sid\s*=\s*["']([^"']+)/
const linkAttribute = /\s(?:[\w-]+:)?href\s*=\s*["']#([^"']+)/

/** An element with an id, with all that stands in it. */
interface Part {
  elements: number
  parts: Part[]
  uses: string[]
  drawn?: number
}

/** `use` elements that draw each other twice make a short file that Chromium doesn't finish drawing in a lifetime. */
export function isEndlessSvg(bytes: Uint8Array): boolean {
  const svg = new TextDecoder(charsetOf(bytes)).decode(bytes)
  if (!/[<:]use\s/.test(svg)) return false
  const byId = new Map<string, Part>()
  return countDrawn(readParts(svg, byId), byId) > mostDrawnElements
}

function readParts(svg: string, byId: Map<string, Part>): Part {
  const image = aPart()
  const open = [image]
  for (const { groups = {} } of svg.matchAll(token)) {
    const { closing, name, attributes = '' } = groups
    if (closing) open.pop()
    if (closing || !name) continue
    const parent = open.at(-1) ?? image
    const id = idAttribute.exec(attributes)?.[1]
    const part = id ? aPart() : parent
    if (id) {
      parent.parts.push(part)
      if (!byId.has(id)) byId.set(id, part)
    }
    part.elements++
    const used = name === 'use' && linkAttribute.exec(attributes)?.[1]
    if (used) part.uses.push(used)
    if (!attributes.endsWith('/')) open.push(part)
  }
  return image
}

const aPart = (): Part => ({ elements: 0, parts: [], uses: [] })

function countDrawn(part: Part, byId: Map<string, Part>, depth = 0): number {
  if (part.drawn !== undefined) return part.drawn
  if (depth > deepestNesting) return Number.POSITIVE_INFINITY
  // Nothing is drawn inside itself.
  part.drawn = 0
  let drawn = part.elements
  for (const inner of part.parts) drawn += countDrawn(inner, byId, depth + 1)
  for (const id of part.uses) {
    const used = byId.get(id)
    if (used) drawn += countDrawn(used, byId, depth + 1)
  }
  part.drawn = drawn
  return drawn
}
