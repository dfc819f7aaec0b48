/*
 * Renders the notes of an open paper: a form for a new annotation, the annotations already stored,
 * and the note on the record. What is typed lives in the reader store and not in the components,
 * so text selected in the PDF appears in the quote field and a finished save can clear the form.
 * Saving an annotation and saving the note share one `saving` flag, so while either runs both
 * buttons are disabled.
 */
import { useStore } from '../../../base/index.ts'
import { Button, Textarea } from '../../../ui/index.ts'
import type { LiteratureAnnotation } from '../records.ts'
import { type ReaderStore, selectNoteIsEdited } from './reader-store.ts'

interface ReaderProps {
  reader: ReaderStore
}

export function ReaderNotes({ reader }: ReaderProps) {
  const annotations = useStore(reader, state => state.annotations)
  return (
    <div className="vrd-literature-notes">
      <NewAnnotation reader={reader} />
      {annotations.map(annotation => (
        <Annotation key={annotation.id} reader={reader} annotation={annotation} />
      ))}
      <Note reader={reader} />
    </div>
  )
}

function NewAnnotation({ reader }: ReaderProps) {
  // The annotation is stored under the page that is open when the button is pressed, which is the
  // one the heading names.
  const { pageIndex, quote, comment, saving } = useStore(reader)
  // One of the two fields is enough: a page can be annotated without a quote, and a quote saved
  // without a comment.
  const isBlank = (quote + comment).trim() === ''
  return (
    <section>
      <h2>第 {pageIndex + 1} 页批注</h2>
      <small>选中原文可添加引用，也可以直接记录页码批注。</small>
      <Textarea
        aria-label="引用原文"
        placeholder="引用原文"
        rows={3}
        value={quote}
        onChange={event => reader.edit({ quote: event.target.value })}
      />
      <Textarea
        aria-label="批注"
        placeholder="写下你的批注…"
        rows={3}
        value={comment}
        onChange={event => reader.edit({ comment: event.target.value })}
      />
      <Button variant="primary" disabled={saving || isBlank} onClick={() => reader.saveAnnotation()}>
        保存批注
      </Button>
    </section>
  )
}

function Annotation({ reader, annotation }: ReaderProps & { annotation: LiteratureAnnotation }) {
  // `page_idx` counts from 0, so index 4 is labelled page 5 while `turnTo` gets 4. Either text may
  // be empty, and its element is then left out.
  const { id, page_idx, quote_text, comment_text } = annotation
  return (
    <article>
      <header>
        <Button variant="secondary" size="sm" onClick={() => reader.turnTo(page_idx)}>
          第 {page_idx + 1} 页
        </Button>
        <Button variant="ghost" size="sm" onClick={() => reader.deleteAnnotation(id)}>
          删除批注
        </Button>
      </header>
      {quote_text && <blockquote>{quote_text}</blockquote>}
      {comment_text && <p>{comment_text}</p>}
    </article>
  )
}

function Note({ reader }: ReaderProps) {
  // The whole state is read because `selectNoteIsEdited` compares `note` with `savedNote`. Before
  // the note has loaded both count as empty, so the save button starts out disabled.
  const state = useStore(reader)
  const { note, savedNote, saving } = state
  return (
    <section>
      <h2>文献笔记</h2>
      <Textarea
        aria-label="文献笔记"
        rows={9}
        // The stored note would replace what is typed before it arrives.
        disabled={!savedNote}
        value={note}
        onChange={event => reader.edit({ note: event.target.value })}
      />
      <Button variant="secondary" disabled={saving || !selectNoteIsEdited(state)} onClick={() => reader.saveNote()}>
        保存笔记
      </Button>
    </section>
  )
}
