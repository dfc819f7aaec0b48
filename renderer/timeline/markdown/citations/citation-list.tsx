/*
 * Draws the list of sources that a text cites. The used ids are resolved to records, and each
 * entry gets an anchor for the marks in the text to point to, a link back, and its label, metadata
 * and warnings. Where an entry leads depends on its record: it is plain text, a button that hands
 * the citation to the host, or an ordinary link.
 */
import { useMessages } from '../../../i18n/index.ts'
import { type Citation, citationMeta, citationWarnings, findCitation } from './citation-records.ts'
import { citationTarget } from './citation-targets.ts'

interface SourceProps {
  citation: Citation
  /** Opens a document of the library in place of its link. */
  onCitationClick?: (citation: Citation) => void
}

interface CitationListProps extends Pick<SourceProps, 'onCitationClick'> {
  citations: readonly Citation[]
  usedIds: number[]
  scopeId: string
}

/**
 * The anchors have to be built just as the marks build theirs. The link back goes to `ref-2` for
 * source 2, which is its first use, as later ones are called `ref-2-2` and so on. An id may occur
 * only once in `usedIds`, since it serves as key and anchor.
 */
export function CitationList({ citations, usedIds, scopeId, onCitationClick }: CitationListProps) {
  const { translate } = useMessages('agent')
  // Ids without a record drop out here. The number shown is the id and not the position, so a list
  // may well read 2, 1 and still agree with the marks.
  const entries = usedIds.flatMap(id => {
    const citation = findCitation(citations, id)
    return citation ? [{ id, citation }] : []
  })
  // Keeps a heading from standing over an empty list.
  if (entries.length === 0) return null
  return (
    <section className="chat-reference-list" aria-label={translate('citations.references')}>
      <h3>{translate('citations.references')}</h3>
      <ol>
        {entries.map(({ id, citation }) => (
          <li key={id} id={`${scopeId}-source-${id}`}>
            <span className="chat-reference-number">{id}.</span>
            <Reference citation={citation} onCitationClick={onCitationClick} />
            <a
              className="chat-reference-back"
              href={`#${scopeId}-ref-${id}`}
              aria-label={translate('citations.backToCitation', { id })}
              title={translate('citations.backToText')}
            >
              ↩
            </a>
          </li>
        ))}
      </ol>
    </section>
  )
}

function Reference({ citation, onCitationClick }: SourceProps) {
  const { translate } = useMessages('agent')
  // `||` passes over empty strings too, so a blank title gives way to the file name and then to
  // the record id. If all are empty, a translated fallback is used below.
  const label = citation.title || citation.file_name || citation.provider_record_id
  const meta = citationMeta(citation, translate)
  // Each warning is its own key, so the warnings of one citation have to differ.
  const warnings = citationWarnings(citation, translate)
  return (
    <div className="chat-reference-content">
      <CitationSourceLink
        citation={citation}
        label={label || translate('citations.sourceFallback')}
        onCitationClick={onCitationClick}
      />
      {(meta || warnings.length > 0) && (
        <div className="chat-reference-meta">
          {meta}
          {warnings.map(warning => (
            <span key={warning} className="is-warning">
              {warning}
            </span>
          ))}
        </div>
      )}
    </div>
  )
}

function CitationSourceLink({ citation, label, onCitationClick }: SourceProps & { label: string }) {
  const target = citationTarget(citation)
  // This test comes first, so a `kb` citation without a target stays plain text even if a click
  // handler is given.
  if (!target) return <span className="chat-reference-source-text">{label}</span>
  if (citation.type === 'kb' && onCitationClick) {
    return (
      <button type="button" className="chat-reference-source-link" onClick={() => onCitationClick(citation)}>
        {label}
      </button>
    )
  }
  // Reached by the other types, and by `kb` citations when no handler is given. The target
  // supplies the link's attributes.
  return (
    <a className="chat-reference-source-link" {...target}>
      {label}
    </a>
  )
}
