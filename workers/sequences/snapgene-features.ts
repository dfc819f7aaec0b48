/*
 * Turns the XML of a SnapGene feature packet into annotations. The segments of a feature are
 * written as one location string, such as join(1..2,5..9), which parseSequenceLocation places on
 * the sequence. At most maxAnnotations features are read, but the count covers them all.
 */
import type { SequenceAnnotation } from '../../common/files/index.ts'
import { parseSequenceLocation } from './parse-sequence-location.ts'
import { attributesOf, childrenOf, parseXml, type XmlElement } from './parse-xml.ts'
import { type Features, maxAnnotations } from './record-facts.ts'

export function extractSnapgeneFeatures(xml: string, length: number, circular: boolean): Features {
  const root = parseXml(xml)
  if (!root) throw new Error('SnapGene 注释 XML 无效。')
  // Valid XML with another root gives no features and no error.
  const features = root.name === 'Features' ? childrenOf(root, 'Feature') : []
  const annotations = features
    .slice(0, maxAnnotations)
    .map((feature, index) => ({ id: `feature-${index}`, ...readFeature(feature, length, circular) }))
  return { annotations, annotationCount: features.length }
}

function readFeature(feature: XmlElement, length: number, circular: boolean): Omit<SequenceAnnotation, 'id'> {
  const { name, type, directionality } = attributesOf(feature)
  const strand = directionality === '1' ? 1 : directionality === '2' ? -1 : 0
  const segments = childrenOf(feature, 'Segment').map(readSegment)
  const location = segments.length > 1 ? `join(${segments.join(',')})` : (segments[0] ?? '')
  const placement = parseSequenceLocation(location, length, circular)
  // The location string carries no direction, so the strand is put on the ranges after the
  // placement is spread; in the other order it would be lost.
  return {
    name: name || type || 'Feature',
    type: type || 'misc_feature',
    location,
    attributes: Object.fromEntries(childrenOf(feature, 'Q').map(readQualifier)),
    ...placement,
    ranges: placement.ranges.map(range => ({ ...range, strand })),
  }
}

/**
 * "1-2" becomes "1..2"; other text is passed on as it is.
 */
const readSegment = (segment: XmlElement) => (attributesOf(segment).range ?? '').replace(/^(\d+)-(\d+)$/, '$1..$2')

function readQualifier(qualifier: XmlElement): [string, string[]] {
  const values = childrenOf(qualifier, 'V').map(value => {
    // An empty text attribute still counts as a value, since ?? passes over only a missing one.
    const { text, int = '' } = attributesOf(value)
    return text ?? (value.text.trim() || int)
  })
  return [attributesOf(qualifier).name ?? '', values]
}
