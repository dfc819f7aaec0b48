import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PdfDocument } from './pdf-engine.ts'
import './pdf-viewer.css'

interface PdfPageProps {
  pdf: PdfDocument
  number: number
  width: number
  /** The element that scrolls. */
  root: RefObject<HTMLElement | null>
  /** A newer version of the document is loading. */
  outdated: boolean
  /** With it the page's links can be followed. It is called for those that stay in the document. */
  onGoToPage?: (number: number) => void
}

/** That of the A formats, until the page is known. */
const paperAspect = Math.SQRT2

/** An empty box of the page's size, which is drawn only while it is near the view. */
export function PdfPage({ pdf, number, width, root, outdated, onGoToPage }: PdfPageProps) {
  const sheet = useRef<HTMLElement>(null)
  const paper = useRef<HTMLDivElement>(null)
  const [visible, setVisible] = useState(number === 1)
  const [aspect, setAspect] = useState(paperAspect)
  const [phase, setPhase] = useState<'drawing' | 'drawn' | 'failed'>('drawing')
  const goToPage = useEffectEvent((target: number) => onGoToPage?.(target))
  const hasLinks = onGoToPage !== undefined

  useEffect(() => {
    const observer = new IntersectionObserver(changes => setVisible(changes.at(-1)?.isIntersecting ?? false), {
      root: root.current,
      rootMargin: '1000px 0px',
    })
    if (sheet.current) observer.observe(sheet.current)
    return () => observer.disconnect()
  }, [root])

  useEffect(() => {
    setPhase('drawing')
    if (!visible) return paper.current?.replaceChildren()
    const drawing = new AbortController()
    const { signal } = drawing
    // The earlier picture stays, stretched, until this one is whole.
    pdf.drawPage(number, width, { signal, onGoToPage: hasLinks ? target => goToPage(target) : undefined }).then(
      page => {
        if (signal.aborted) return
        paper.current?.replaceChildren(...page.layers)
        setAspect(page.aspect)
        setPhase('drawn')
      },
      () => !signal.aborted && setPhase('failed'),
    )
    return () => drawing.abort()
  }, [pdf, number, width, visible, hasLinks])

  const label = `第 ${number} 页`
  return (
    <figure
      ref={sheet}
      className="vrd-pdf-sheet"
      style={{ width }}
      aria-label={label}
      data-pdf-ready={(visible && phase === 'drawn' && !outdated) || undefined}
    >
      <figcaption className="vrd-pdf-page-label">{label}</figcaption>
      {visible && phase === 'drawing' && <p>正在渲染{label}…</p>}
      {phase === 'failed' && <p role="alert">无法读取此 PDF。文件可能损坏或受密码保护。</p>}
      <div ref={paper} className="vrd-pdf-paper" style={{ height: width * aspect }} />
    </figure>
  )
}
