import { Fragment, type ReactNode } from 'react'
import { CitationMark } from './citations/citation-mark.tsx'
import { DigitBadge, isMarkdownIconName, MarkdownIcon } from './markdown-icons.tsx'
import { convertDigitMarkers } from './prepare/markers.ts'

const marker = /(⟦(?:icon|digit|cite):[^⟦⟧]+⟧)/
const writtenCitation = /\[\[cite:[^[\]]{0,200}\]\]/g

/** Draws the markers in a piece of prepared text as icons, badges and citations. */
export function drawMarkedText(written: string): ReactNode {
  if (!written.includes('⟦') && !written.includes('[[')) return written
  const text = convertDigitMarkers(written.replace(writtenCitation, ''))
  if (!/⟦(?:icon|digit|cite):/.test(text)) return text
  return text.split(marker).map((piece, position) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: The pieces of a text have nothing but their place.
    position % 2 ? <Fragment key={position}>{drawMarker(piece)}</Fragment> : stripResidualMarkers(piece),
  )
}

function drawMarker(text: string): ReactNode {
  const value = text.slice(text.indexOf(':') + 1, -1)
  if (text.startsWith('⟦digit:')) return <DigitBadge digit={value} />
  if (text.startsWith('⟦cite:')) return <CitationMark value={value} />
  return isMarkdownIconName(value) ? <MarkdownIcon name={value} /> : text
}

/** Beside a well-formed marker, these are what is left of malformed ones. */
function stripResidualMarkers(text: string): string {
  if (text.includes('cite:')) {
    console.warn('[AgentMarkdown] stripped residual cite marker')
    return text.replace(writtenCitation, '').replaceAll('cite:', '')
  }
  if (!text.includes('[[digit:')) return text
  console.warn('[AgentMarkdown] stripped residual digit marker')
  return text.replace(/\[\[digit:[^[\]]{0,20}\]\]/g, '')
}
