import { DOMParser, type Element } from '@xmldom/xmldom'
import type { SequenceAnnotation } from '../../common/files/index.ts'
import { parseSequenceLocation } from './parse-sequence-location.ts'
import { type Features, maxAnnotations } from './record-facts.ts'

export function extractSnapgeneFeatures(xml: string, length: number, circular: boolean): Features {
  const root = parseXml(xml)
  const features = root?.tagName === 'Features' ? childrenOf(root, 'Feature') : []
  const annotations = features
    .slice(0, maxAnnotations)
    .map((feature, index) => ({ id: `feature-${index}`, ...readFeature(feature, length, circular) }))
  return { annotations, annotationCount: features.length }
}

function readFeature(feature: Element, length: number, circular: boolean): Omit<SequenceAnnotation, 'id'> {
  const type = feature.getAttribute('type')
  const directionality = feature.getAttribute('directionality')
  const strand = directionality === '1' ? 1 : directionality === '2' ? -1 : 0
  const segments = childrenOf(feature, 'Segment').map(segment =>
    (segment.getAttribute('range') ?? '').replace(/^(\d+)-(\d+)$/, '$1..$2'),
  )
  const location = segments.length > 1 ? `join(${segments.join(',')})` : (segments[0] ?? '')
  const placement = parseSequenceLocation(location, length, circular)
  const qualifiers = childrenOf(feature, 'Q').map(each => [
    each.getAttribute('name') ?? '',
    childrenOf(each, 'V').map(readValue),
  ])
  return {
    name: feature.getAttribute('name') || type || 'Feature',
    type: type || 'misc_feature',
    location,
    attributes: Object.fromEntries(qualifiers),
    ...placement,
    ranges: placement.ranges.map(range => ({ ...range, strand })),
  }
}

const readValue = (value: Element) =>
  value.getAttribute('text') ?? (value.textContent?.trim() || value.getAttribute('int') || '')

const childrenOf = (parent: Element, name: string) =>
  [...parent.childNodes].filter((child): child is Element => child.nodeName === name)

function parseXml(xml: string): Element | null {
  const invalid = new Error('SnapGene 注释 XML 无效。')
  if (/<!(?:DOCTYPE|ENTITY)/i.test(xml)) throw invalid
  // References stay as they are written, and the parser has no switch for that.
  const escaped = xml.replace(/<!\[CDATA\[.*?(?:\]\]>|$)|&/gs, found => (found === '&' ? '&amp;' : found))
  const onError = (_level: string, message: string) => {
    // A byte that wasn't UTF-8 spoils one name, not the document.
    if (!message.startsWith('Unicode replacement character')) throw invalid
  }
  try {
    return new DOMParser({ locator: false, onError }).parseFromString(escaped, 'text/xml').documentElement
  } catch {
    throw invalid
  }
}
