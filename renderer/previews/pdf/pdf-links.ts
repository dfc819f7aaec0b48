/*
 * Turns a page's link annotations into HTML elements placed over the page. A link to a place in
 * the document becomes a button that reports a page number, one with a web address becomes an
 * anchor, and one that yields neither is dropped. Places are looked up one after another, so the
 * layer is returned only once the last is known.
 */
import type { PageViewport, PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { normalizeWebLink } from '../../../common/links/index.ts'

interface Annotation {
  subtype: string
  rect: number[]
  url?: string
  /** A place in the document, or its name. */
  dest?: string | unknown[]
}

export type GoToPage = (number: number) => void

/** The page's links, to lay over its text. All other annotations are part of its picture. */
export async function drawLinks(
  pdf: PDFDocumentProxy,
  page: PDFPageProxy,
  viewport: PageViewport,
  onGoToPage: GoToPage,
): Promise<HTMLElement> {
  const layer = document.createElement('div')
  layer.className = 'vrd-pdf-links'
  const annotations: Annotation[] = await page.getAnnotations()
  for (const { subtype, rect, url, dest } of annotations) {
    if (subtype !== 'Link') continue
    // A place in the document wins over an address: if it can't be found, `url` isn't tried.
    const link = dest ? pageLink(await findPageNumber(pdf, dest), onGoToPage) : webLink(url)
    if (!link) continue
    // PDF's vertical axis points up and a page may be rotated, so the converted corners come in no
    // fixed order.
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = viewport.convertToViewportRectangle(rect)
    Object.assign(link.style, {
      left: `${Math.min(x1, x2)}px`,
      top: `${Math.min(y1, y2)}px`,
      width: `${Math.abs(x2 - x1)}px`,
      height: `${Math.abs(y2 - y1)}px`,
    })
    layer.append(link)
  }
  return layer
}

function webLink(url: string | undefined): HTMLElement | undefined {
  const href = url && normalizeWebLink(url)
  if (!href) return undefined
  const link = document.createElement('a')
  link.href = href
  link.title = href
  link.draggable = false
  return link
}

function pageLink(number: number | undefined, onGoToPage: GoToPage): HTMLElement | undefined {
  if (number === undefined) return undefined
  const button = document.createElement('button')
  button.type = 'button'
  button.title = `转到第 ${number} 页`
  button.onclick = () => onGoToPage(number)
  return button
}

async function findPageNumber(pdf: PDFDocumentProxy, dest: string | unknown[]): Promise<number | undefined> {
  try {
    const [page] = (typeof dest === 'string' ? await pdf.getDestination(dest) : dest) ?? []
    // Page indexes count from 0 and page numbers from 1, so index 4 becomes page 5.
    return 1 + (typeof page === 'number' ? page : await pdf.getPageIndex(page))
  } catch {
    // A link that leads nowhere is left out, and the page is still read.
    return undefined
  }
}
