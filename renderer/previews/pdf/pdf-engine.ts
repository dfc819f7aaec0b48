import {
  getDocument,
  type PageViewport,
  PasswordResponses,
  type PDFDocumentProxy,
  type PDFPageProxy,
  TextLayer,
} from 'pdfjs-dist'
import { drawLinks, type GoToPage } from './pdf-links.ts'
import { selectAcrossGaps } from './pdf-selection.ts'
import { returnWorker, takeWorker } from './pdf-workers.ts'

export interface PasswordRequest {
  wasWrong: boolean
  answer: (password: string) => void
}

export interface DrawnPage {
  /** Height by width. */
  aspect: number
  /** The picture, and the selectable text and the links to lay over it. */
  layers: HTMLElement[]
}

interface DrawOptions {
  signal: AbortSignal
  /** With it the page's links can be followed. */
  onGoToPage?: GoToPage
}

export interface PdfDocument {
  pageCount: number
  drawPage(number: number, width: number, options: DrawOptions): Promise<DrawnPage>
}

interface OpenOptions {
  onPassword: (request: PasswordRequest) => void
  /** Closes the document. */
  signal: AbortSignal
}

/** A poster at full zoom on a dense screen would otherwise take hundreds of megabytes. */
const maxCanvasPixels = 2 ** 25

/** The build copies these folders beside the window's files. Without the character maps Chinese text is blank. */
const dataFolder = (name: string) => new URL(`/pdf/${name}/`, location.href).href

/** `source` is a data URL, or the file itself. */
export async function openPdf(source: string | Blob, { onPassword, signal }: OpenOptions): Promise<PdfDocument> {
  const data = await (source instanceof Blob ? source : await fetch(source, { signal })).arrayBuffer()
  signal.throwIfAborted()
  const worker = takeWorker()
  const task = getDocument({
    data,
    worker,
    cMapUrl: dataFolder('cmaps'),
    standardFontDataUrl: dataFolder('standard_fonts'),
    wasmUrl: dataFolder('wasm'),
    iccUrl: dataFolder('iccs'),
    isEvalSupported: false,
  })
  task.onPassword = (answer: PasswordRequest['answer'], reason: number) =>
    onPassword({ answer, wasWrong: reason === PasswordResponses.INCORRECT_PASSWORD })
  signal.addEventListener('abort', () => returnWorker(worker, task.destroy()))
  const pdf = await task.promise
  return { pageCount: pdf.numPages, drawPage: (number, width, options) => drawPage(pdf, number, width, options) }
}

async function drawPage(
  pdf: PDFDocumentProxy,
  number: number,
  width: number,
  options: DrawOptions,
): Promise<DrawnPage> {
  const { signal, onGoToPage } = options
  const page = await pdf.getPage(number)
  signal.throwIfAborted()
  const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width })
  const density = Math.min(devicePixelRatio, Math.sqrt(maxCanvasPixels / (viewport.width * viewport.height)))

  const canvas = document.createElement('canvas')
  canvas.width = Math.round(viewport.width * density)
  canvas.height = Math.round(viewport.height * density)
  const picture = page.render({ canvas, viewport, transform: [density, 0, 0, density, 0, 0] })

  signal.addEventListener('abort', () => {
    picture.cancel()
    page.cleanup()
  })
  const links = onGoToPage && drawLinks(pdf, page, viewport, onGoToPage)
  const [text, linkLayer] = await Promise.all([layText(page, viewport, signal), links, picture.promise])
  return { aspect: viewport.height / viewport.width, layers: [canvas, text, ...(linkLayer ? [linkLayer] : [])] }
}

async function layText(page: PDFPageProxy, viewport: PageViewport, signal: AbortSignal): Promise<HTMLElement> {
  const content = await page.getTextContent()
  signal.throwIfAborted()
  const container = document.createElement('div')
  container.className = 'vrd-pdf-text'
  // The engine measures in the document's language, and the window's own would bring up a font of other widths.
  container.lang = content.lang ?? ''
  container.style.setProperty('--total-scale-factor', String(viewport.scale * viewport.userUnit))
  const text = new TextLayer({ container, viewport, textContentSource: content })
  signal.addEventListener('abort', () => text.cancel())
  await text.render()
  selectAcrossGaps(container)
  return container
}
