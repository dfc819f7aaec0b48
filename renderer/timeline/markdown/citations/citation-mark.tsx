import { createContext, use } from 'react'
import { useMessages } from '../../../i18n/index.ts'
import { withCodeMasked } from '../prepare/code-masking.ts'
import { agentMarkdownMarkers } from '../prepare/markers.ts'
import { type Citation, findCitation } from './citation-records.ts'

/** The sources of one text. `scopeId` keeps its anchors apart from those of the other texts in the page. */
export const CitationScope = createContext<{ citations: readonly Citation[]; scopeId: string } | undefined>(undefined)

/** Blocks are drawn one by one and can't count, so the second use of source 3 is written into the text as `3-2`. */
export function numberCitationUses(prepared: string): string {
  const uses = new Map<number, number>()
  const numberUse = (_marker: string, id: string) => {
    const number = Number(id)
    const count = (uses.get(number) ?? 0) + 1
    uses.set(number, count)
    if (!Number.isInteger(number)) return ''
    return agentMarkdownMarkers.cite(count > 1 ? `${number}-${count}` : `${number}`)
  }
  return withCodeMasked(prepared, prose => prose.replace(/⟦cite:([^⟦⟧]+)⟧/g, numberUse))
}

/** Draws nothing for a source that isn't known. */
export function CitationMark({ value }: { value: string }) {
  const scope = use(CitationScope)
  const number = Number.parseInt(value, 10)
  const record = scope && findCitation(scope.citations, number)
  if (!record) return null
  return (
    <CitationSuperscript
      displayId={number}
      anchorId={`${scope.scopeId}-ref-${value}`}
      referenceId={`${scope.scopeId}-source-${number}`}
      title={record.title}
    />
  )
}

interface CitationSuperscriptProps {
  displayId: number
  anchorId: string
  referenceId: string
  title?: string
}

function CitationSuperscript({ displayId: id, anchorId, referenceId, title }: CitationSuperscriptProps) {
  const { translate } = useMessages('agent')
  const label = title
    ? translate('citations.jumpToReferenceWithTitle', { id, title })
    : translate('citations.jumpToReference', { id })
  return (
    <sup id={anchorId} className="chat-citation chat-citation-sup">
      <a href={`#${referenceId}`} aria-label={label} title={title || translate('citations.referenceTitle', { id })}>
        {id}
      </a>
    </sup>
  )
}
