/*
 * Shows a PDF as one scrolling column of pages with zoom controls. The store opens the document
 * anew when `dataURL` changes, and supplies the pages, the error and any password request, whose
 * answer goes back through it. The pages' width follows from the scroller's measured width and the
 * chosen percentage. While a next version loads, the earlier pages stay and are marked as
 * outdated.
 */
import { useEffect, useRef, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import {
  capturePanePosition,
  restorePanePosition,
  useMeasuredWidth,
  useOwnedStore,
  useStore,
} from '../../base/index.ts'
import { Button, IconButton, Notice } from '../../ui/index.ts'
import { PdfPage } from './pdf-page.tsx'
import { PdfPasswordForm } from './pdf-password-form.tsx'
import { PdfStore } from './pdf-store.ts'
import './pdf-viewer.css'

interface PdfViewerProps {
  dataURL: string
  name: string
  /** Takes the controls in place of the viewer's own toolbar. */
  toolbarTarget?: Element | null
}

/**
 * Both ends lie a whole number of steps from `fit`, so the buttons land on them exactly and are
 * then disabled. No clamping is needed while that holds.
 */
const zoomPercent = { min: 50, fit: 100, max: 250, step: 10 }
const marginPx = 40
const narrowestPagePx = 220

export function PdfViewer({ dataURL, name, toolbarTarget }: PdfViewerProps) {
  const store = useOwnedStore(() => new PdfStore())
  const { pdf, loading, error, passwordRequest } = useStore(store)
  const scroller = useRef<HTMLDivElement>(null)
  const [percent, setPercent] = useState(zoomPercent.fit)
  // A measured width of 800 gives a base of 760, and pages of 1140 at 150%. The lower bound is for
  // the base alone: a base of 220 still gives pages of 110 at 50%.
  const baseWidth = Math.max(narrowestPagePx, useMeasuredWidth(scroller, 800) - marginPx)
  const width = Math.round((baseWidth * percent) / 100)
  const numbers = Array.from({ length: pdf?.pageCount ?? 0 }, (_, index) => index + 1)
  // `void` drops the promise, as React takes what an effect returns for its cleanup.
  useEffect(() => void store.open(dataURL), [store, dataURL])

  function zoomTo(chosen: number) {
    const place = scroller.current && capturePanePosition(scroller.current)
    // Rendered at once, since an ordinary update would come later and the place would be restored
    // among pages of the old size.
    flushSync(() => setPercent(chosen))
    // The pages have their new size by now, but their text is laid out anew only with their pictures.
    if (place) restorePanePosition({ ...place, text: undefined })
  }

  const controls = <ZoomControls percent={percent} onChange={zoomTo} />
  return (
    <section className="vrd-continuous-pdf" aria-label={name}>
      {toolbarTarget ? createPortal(controls, toolbarTarget) : <div className="vrd-pdf-toolbar">{controls}</div>}
      {error && (
        <Notice flush role="alert">
          {error}
        </Notice>
      )}
      {passwordRequest && <PdfPasswordForm onSubmit={password => store.submitPassword(password)} />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it. */}
      <div ref={scroller} className="vrd-pdf-scroll" tabIndex={0}>
        {loading && !pdf && !passwordRequest && <p role="status">正在读取文档…</p>}
        {pdf &&
          numbers.map(number => (
            <PdfPage key={number} pdf={pdf} number={number} width={width} root={scroller} outdated={loading} />
          ))}
      </div>
    </section>
  )
}

function ZoomControls({ percent, onChange }: { percent: number; onChange: (percent: number) => void }) {
  const { min, fit, max, step } = zoomPercent
  return (
    <fieldset className="vrd-image-zoom-controls" aria-label="文档缩放">
      <IconButton icon="Minus" label="缩小文档" disabled={percent <= min} onClick={() => onChange(percent - step)} />
      <Button
        variant="ghost"
        size="sm"
        className="vrd-image-zoom-percent"
        title="适应窗口"
        onClick={() => onChange(fit)}
      >
        {percent}%
      </Button>
      <IconButton icon="Plus" label="放大文档" disabled={percent >= max} onClick={() => onChange(percent + step)} />
      <Button variant="ghost" size="sm" className="vrd-image-zoom-fit" onClick={() => onChange(fit)}>
        适应窗口
      </Button>
    </fieldset>
  )
}
