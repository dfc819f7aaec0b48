import { GlobalWorkerOptions, PDFWorker } from 'pdfjs-dist'
import workerUrl from 'pdfjs-dist/build/pdf.worker.mjs?worker&url'

const closingLimitMs = 1000

/** Starting a worker takes longer than opening most documents, so one is kept for the next. */
let spare: PDFWorker | undefined

export function takeWorker(): PDFWorker {
  GlobalWorkerOptions.workerSrc = workerUrl
  const worker = spare ?? new PDFWorker()
  spare = undefined
  return worker
}

/** A worker that can't close its document in time is stuck in it, and is ended. */
export async function returnWorker(worker: PDFWorker, closing: Promise<void>): Promise<void> {
  const limit = setTimeout(() => worker.destroy(), closingLimitMs)
  const isClosed = await closing.then(
    () => true,
    () => false,
  )
  clearTimeout(limit)
  if (isClosed && !spare && !worker.destroyed) spare = worker
  else worker.destroy()
}
