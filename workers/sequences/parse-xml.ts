export interface XmlElement {
  name: string
  /** As written, and read only when asked for. */
  attributes: string
  children: XmlElement[]
  text: string
}

const name = String.raw`[\p{L}_:][\p{L}\p{N}_:.-]*`
const attribute = new RegExp(String.raw`(${name})\s*=\s*(?:"([^"]*)"|'([^']*)')`, 'gu')
const token = new RegExp(
  [
    String.raw`<(?<opened>${name})(?<attributes>(?:\s+${name}\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(?<empty>/)?>`,
    String.raw`</(?<closed>${name})\s*>`,
    String.raw`(?<text>[^<]+)|<!\[CDATA\[(?<cdata>.*?)\]\]>`,
    String.raw`<!--.*?-->|<\?.*?\?>`,
  ].join('|'),
  'gsuy',
)

/**
 * Returns the root, or nothing for a document that isn't well-formed or declares a type or an entity. References stay
 * as they are written. A DOM parser's tree of two megabytes of features needs more memory than the worker has.
 */
export function parseXml(xml: string): XmlElement | undefined {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(xml)) return undefined
  const document = anElement('')
  const open = [document]
  let length = 0
  for (const { 0: written, groups = {} } of xml.matchAll(token)) {
    const parent = open.at(-1) ?? document
    length += written.length
    if (groups.opened) {
      const element = anElement(groups.opened, groups.attributes)
      parent.children.push(element)
      if (!groups.empty) open.push(element)
    } else if (groups.closed && open.pop()?.name !== groups.closed) return undefined
    else parent.text += groups.text ?? groups.cdata ?? ''
  }
  const isWhole = length === xml.length && open.length === 1 && !document.text.trim()
  return isWhole && document.children.length === 1 ? document.children[0] : undefined
}

const anElement = (name: string, attributes = ''): XmlElement => ({ name, attributes, children: [], text: '' })

export const childrenOf = (parent: XmlElement, name: string) => parent.children.filter(child => child.name === name)

export function attributesOf({ attributes }: XmlElement): Partial<Record<string, string>> {
  return Object.fromEntries(
    Array.from(attributes.matchAll(attribute), ([, key, double, single]) => [key, double ?? single]),
  )
}
