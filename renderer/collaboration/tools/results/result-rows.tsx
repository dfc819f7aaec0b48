/*
 * Renders the three kinds of result row: search hits, pins and files. SearchRow and PinRow fill
 * the shared Hit frame, while ConversationFileRow has its own layout and opens a preview instead
 * of locating the message. LocateButton and HighlightedSnippet are shared pieces that take the
 * same props as the rows. An entry that is no longer available keeps its place in the list, with a
 * notice instead of its content.
 */
import type { ReactNode } from 'react'
import { withoutDirectionMarks } from '../../../../lib/pure/text/without-direction-marks.ts'
import { useStore } from '../../../base/index.ts'
import { Button, Icon } from '../../../ui/index.ts'
import { ProtectedThumbnail } from '../../content/protected-thumbnail.tsx'
import { looksLikeImage } from '../../history/file-entries.ts'
import { ResultMenu, type ResultRowProps } from './result-menu.tsx'
import {
  fileBadgeOf,
  fileFromToolEntry,
  formatConversationFileSize,
  rowTimeOf,
  snippetOf,
  splitAtMatch,
} from './tool-entries.ts'

const unavailableText = '原消息已不可用'

export function SearchRow(props: ResultRowProps) {
  const { entry } = props
  return (
    <Hit
      {...props}
      actions={
        <>
          {entry.available && entry.pinned_by && <span className="vrd-badge">{entry.pinned_by} Pin</span>}
          <LocateButton {...props} />
          <ResultMenu {...props} />
        </>
      }
    >
      <small>
        {entry.author || '成员'} · {rowTimeOf(entry)}
      </small>
      <HighlightedSnippet {...props} />
    </Hit>
  )
}

/**
 * Has no menu, unlike the other rows. For an unavailable entry the locate button renders nothing
 * as well, so the footer stays but is empty.
 */
export function PinRow(props: ResultRowProps) {
  const { entry } = props
  return (
    <Hit {...props} actions={<LocateButton {...props} />}>
      <small>
        <span className="vrd-badge" data-tone="brand">
          已 Pin
        </span>{' '}
        {entry.pinned_by || '会话成员'}
      </small>
      <HighlightedSnippet {...props} />
      <small>
        {entry.author || '会话成员'} · 原消息 {rowTimeOf(entry)}
      </small>
    </Hit>
  )
}

interface HitProps extends Pick<ResultRowProps, 'entry' | 'onLocate'> {
  /** What is shown of the message, as long as it is there. */
  children: ReactNode
  actions: ReactNode
}

/**
 * Children are mounted only for an available entry, so a recalled message shows neither its author
 * nor its snippet. The actions are rendered in both cases and must check availability themselves,
 * as LocateButton does.
 */
function Hit({ entry, onLocate, children, actions }: HitProps) {
  return (
    <article className="collaboration-hit">
      {entry.available ? (
        <button type="button" onClick={onLocate}>
          {children}
        </button>
      ) : (
        <p>{unavailableText}</p>
      )}
      <footer>{actions}</footer>
    </article>
  )
}

export function ConversationFileRow(props: ResultRowProps) {
  const { entry, onPreview } = props
  const file = fileFromToolEntry(entry)
  // Only the displayed name loses its direction marks. The file handed to onPreview and the name
  // used for the badge keep the original text.
  const name = withoutDirectionMarks(file.file_name || '未命名文件')
  // Empty parts are filtered out before joining, so an entry without an author shows size and time
  // with no dangling separator. An unavailable entry shows none of these details.
  const details = [formatConversationFileSize(file.size_bytes), rowTimeOf(entry), entry.author]
  return (
    <article className="collaboration-file-row">
      <button type="button" title={name} disabled={!entry.available} onClick={() => onPreview(file)}>
        <span aria-hidden="true">
          {entry.available && looksLikeImage(file) ? (
            <ProtectedThumbnail compact message={file} createdAt={file.created_at} />
          ) : (
            <span className="collaboration-file-badge">
              <Icon name="FileText" />
              {fileBadgeOf(file.file_name)}
            </span>
          )}
        </span>
        <span>
          <span>{name}</span>
          <small>{entry.available ? details.filter(Boolean).join(' · ') : unavailableText}</small>
        </span>
      </button>
      <LocateButton {...props} />
      <ResultMenu {...props} offersLocate />
    </article>
  )
}

function LocateButton({ entry, onLocate }: ResultRowProps) {
  if (!entry.available) return null
  return (
    <Button variant="ghost" size="sm" className="collaboration-locate" onClick={onLocate}>
      定位消息
    </Button>
  )
}

function HighlightedSnippet({ store, entry }: ResultRowProps) {
  // The mark follows the text field, not the query that was sent, so it moves with every key while
  // the rows on screen may still answer the earlier query. Trimming lets "gel " mark "gel", and a
  // blank field marks nothing.
  const wanted = useStore(store, state => state.fields.q)
  const { before, match, after } = splitAtMatch(snippetOf(entry), wanted.trim())
  return (
    <span className="collaboration-snippet">
      {before}
      {match && <mark>{match}</mark>}
      {after}
    </span>
  )
}
