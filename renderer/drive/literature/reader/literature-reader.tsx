/*
 * Shows one PDF of a paper beside the user's notes, with controls for page and zoom. Two stores
 * live as long as the open paper: one for place, notes and annotations, the other for the PDF. The
 * parts read these stores directly. Closing runs through `close`, which asks about unsaved text,
 * flushes the place and then reports the last page to the library.
 */
import { useRef } from 'react'
import {
  type RegisterAppGuard,
  RenderErrorBoundary,
  useAppGuard,
  useFocusAfterRemoval,
  useOwnedStore,
  useStore,
} from '../../../base/index.ts'
import { PdfStore } from '../../../previews/index.ts'
import { Button, findNextTabStop, NativeSelect, Notice, PageTurner, RetryNotice } from '../../../ui/index.ts'
import { PaperPage } from './paper-page.tsx'
import { ReaderNotes } from './reader-notes.tsx'
import { type ReaderDependencies, ReaderStore, selectHasUnsavedText, selectNoteIsEdited } from './reader-store.ts'
import './reader.css'

interface LiteratureReaderProps extends ReaderDependencies {
  registerGuard?: RegisterAppGuard
  /** Is told the page that was read last, counted from 0. */
  onClose: (pageIndex: number) => void
}

/**
 * Factors, shown times 100 as percentages. These four multiply exactly; a step such as 1.1 would
 * read 110.00000000000001%.
 */
const zooms = [0.75, 1, 1.25, 1.5]

export function LiteratureReader(props: LiteratureReaderProps) {
  // The stores are created once per mounted OpenPaper, so another record or file must mount a new
  // one. Without the key, the old paper's notes and pages would stay under the new name.
  return <OpenPaper key={`${props.record.id} ${props.file.id}`} {...props} />
}

function OpenPaper({ registerGuard, onClose, ...dependencies }: LiteratureReaderProps) {
  const reader = useOwnedStore(() => new ReaderStore(dependencies))
  const pdfStore = useOwnedStore(() => new PdfStore())
  const pane = useRef<HTMLElement>(null)
  useFocusAfterRemoval(pane, findNextTabStop)
  const { name } = dependencies.file
  // Both callbacks read the reader's state when they are called, so text typed since the last
  // render counts too.
  useAppGuard(registerGuard, {
    hasChanges: () => selectHasUnsavedText(reader.state),
    discard: () => reader.discardTexts(),
  })

  function close() {
    // The question names the note if that was edited, and otherwise the annotation.
    const unsaved = selectNoteIsEdited(reader.state) ? '笔记' : '批注'
    if (selectHasUnsavedText(reader.state) && !window.confirm(`${unsaved}尚未保存，确认关闭？`)) return
    // Has to come before onClose, which makes the library page replace the reader, and the stores
    // go with it. A declined question returns earlier and leaves both undone.
    reader.flushPlace()
    onClose(reader.state.pageIndex)
  }

  return (
    <section ref={pane} className="vrd-pane vrd-literature-reader" aria-label={name}>
      <header className="vrd-bar">
        <Button variant="ghost" autoFocus onClick={close}>
          ← 返回文献库
        </Button>
        <h1 title={name}>{name}</h1>
        <PlaceControls reader={reader} />
      </header>
      <Failure reader={reader} pdfStore={pdfStore} />
      <div className="vrd-literature-reading">
        <RenderErrorBoundary scope="preview">
          <PaperPage reader={reader} pdfStore={pdfStore} />
        </RenderErrorBoundary>
        <ReaderNotes reader={reader} />
      </div>
    </section>
  )
}

/**
 * One message at a time. An incomplete load comes first because it can be retried, then another
 * error of the reader, then that of the PDF.
 */
function Failure({ reader, pdfStore }: { reader: ReaderStore; pdfStore: PdfStore }) {
  const { error, incomplete } = useStore(reader)
  const pdfError = useStore(pdfStore, state => state.error)
  if (incomplete) {
    return (
      <RetryNotice flush onRetry={() => reader.load()}>
        {error}
      </RetryNotice>
    )
  }
  if (!error && !pdfError) return null
  return (
    <Notice flush role="alert">
      {error || pdfError}
    </Notice>
  )
}

function PlaceControls({ reader }: { reader: ReaderStore }) {
  // The count is unknown until the PDF has been read, and taking it as 0 keeps the next button
  // off. At index 0 of 12 the text is 1 / 12; at index 11, 12 < 12 is false and the turning ends.
  const { pageIndex, pageCount, zoom } = useStore(reader)
  return (
    <div className="vrd-literature-place">
      <PageTurner
        hasPrevious={pageIndex > 0}
        hasNext={pageIndex + 1 < (pageCount ?? 0)}
        onTurn={step => reader.turnTo(pageIndex + step)}
      >
        <span role="status">
          {pageIndex + 1} / {pageCount ?? '…'}
        </span>
      </PageTurner>
      <NativeSelect
        size="sm"
        aria-label="缩放"
        value={zoom}
        onChange={event => reader.setZoom(Number(event.target.value))}
      >
        {zooms.map(value => (
          <option key={value} value={value}>
            {value * 100}%
          </option>
        ))}
      </NativeSelect>
    </div>
  )
}
