/*
 * Shows a PDF blob as a scrolling column of pages. The component owns a `PdfStore`, opens the file
 * in it from an effect, and picks the waiting note, the failure note or the page list from the
 * store's state.
 */
import { type RefObject, useEffect, useRef } from 'react'
import { useMeasuredWidth, useOwnedStore, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { PdfPage, PdfStore } from '../../previews/index.ts'
import { PreviewWaiting } from './preview-parts.tsx'

interface PdfPagesProps {
  file: Blob
  name: string
  scroller: RefObject<HTMLElement | null>
}

export function PdfPages({ file, name, scroller }: PdfPagesProps) {
  const { translate } = useMessages('collaboration')
  const store = useOwnedStore(() => new PdfStore())
  const { pdf, loading, passwordRequest } = useStore(store)
  const windowWidth = useMeasuredWidth(useRef(document.documentElement), innerWidth)
  useEffect(() => void store.open(file), [store, file])

  // A PDF that asks for a password isn't waited for: as long as there is no `pdf`, it gets the
  // failure note below.
  if (loading && !passwordRequest) return <PreviewWaiting text={translate('direct.pdfParsing')} />
  if (!pdf) {
    return (
      <p role="alert" className="collaboration-preview-note">
        {translate('direct.pdfFailed')}
      </p>
    )
  }
  // Leaves 180 px of the window beside the page, within 280 to 900: a window of 800 gives 620, one
  // of 400 gives 280 and one of 1200 gives 900.
  const width = Math.min(900, Math.max(280, windowWidth - 180))
  return (
    <div role="document" className="collaboration-pdf" aria-label={name}>
      <p>{pdf.pageCount} 页 · 上下滚动查看</p>
      {Array.from({ length: pdf.pageCount }, (_, index) => index + 1).map(number => (
        <PdfPage key={number} pdf={pdf} number={number} width={width} root={scroller} outdated={false} />
      ))}
    </div>
  )
}
