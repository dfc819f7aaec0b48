/*
 * Shows one page of a PDF and connects two stores. The reader store supplies the file's content,
 * the page and the zoom; the PDF store opens that content and asks for a password if needed. The
 * opened PDF's page count then goes back to the reader, and the page is drawn once both are there.
 * A selection made with the mouse is handed to the reader as a quote.
 */
import { useEffect, useRef } from 'react'
import { useStore } from '../../../base/index.ts'
import { PdfPage, PdfPasswordForm, type PdfStore } from '../../../previews/index.ts'
import type { ReaderStore } from './reader-store.ts'

/**
 * The width at zoom 1; a zoom of 1.5 makes the page 975 pixels wide.
 */
const pageWidthPx = 650

/** The one page that is being read. Text that is selected in it becomes the quote. */
export function PaperPage({ reader, pdfStore }: { reader: ReaderStore; pdfStore: PdfStore }) {
  const { content, pageCount, pageIndex, zoom, error } = useStore(reader)
  const { pdf, loading, passwordRequest } = useStore(pdfStore)
  const area = useRef<HTMLElement>(null)
  // Until the content arrives, an error ends the wait. After that the PDF store decides, and a
  // password form counts as no longer waiting.
  const isWaiting = content ? loading && !passwordRequest : !error

  useEffect(() => {
    if (content) void pdfStore.open(content)
  }, [pdfStore, content])
  // The count also pulls a page index beyond the end back to the last page, and the reader saves
  // no place before it has one.
  useEffect(() => {
    if (pdf) reader.setPageCount(pdf.pageCount)
  }, [reader, pdf])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another page is read from its top.
  useEffect(() => void area.current?.scrollTo({ top: 0 }), [pageIndex])

  function quoteSelection() {
    const selection = window.getSelection()
    if (!selection) return
    // A selection that starts or ends outside the page area is ignored as a whole.
    const isInside = [selection.anchorNode, selection.focusNode].every(end => area.current?.contains(end))
    if (isInside) reader.quoteSelection(selection.toString())
  }

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
    <section ref={area} className="vrd-pdf-scroll" aria-label="原文" tabIndex={0} onMouseUp={quoteSelection}>
      {isWaiting && <p role="status">正在读取原始 PDF…</p>}
      {passwordRequest && <PdfPasswordForm onSubmit={password => pdfStore.submitPassword(password)} />}
      {pdf && pageCount !== undefined && (
        <PdfPage
          key={pageIndex}
          pdf={pdf}
          number={pageIndex + 1}
          width={Math.round(pageWidthPx * zoom)}
          root={area}
          outdated={false}
          onGoToPage={number => reader.turnTo(number - 1)}
        />
      )}
    </section>
  )
}
