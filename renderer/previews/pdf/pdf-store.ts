/*
 * Holds the state of one PDF view while documents are opened, replaced or waiting for a password.
 * Each opening has its own abort controller, and aborting it closes its document. `shown` belongs
 * to the result on view and `opening` to the latest call, so the two differ while a load is under
 * way.
 */
import { Store } from '../../base/index.ts'
import type { PasswordRequest, PdfDocument } from './pdf-engine.ts'

interface PdfState {
  /** It stays while its next version loads, so that the reader keeps their place. */
  pdf: PdfDocument | null
  loading: boolean
  error: string
  passwordRequest: PasswordRequest | null
}

export class PdfStore extends Store<PdfState> {
  private shown?: AbortController
  private opening?: AbortController

  constructor() {
    super({ pdf: null, loading: true, error: '', passwordRequest: null })
  }

  async open(source: string | Blob): Promise<void> {
    // The opening on view is spared here, since aborting it would close the document being read.
    if (this.opening !== this.shown) this.opening?.abort()
    const opening = new AbortController()
    this.opening = opening
    const signal = AbortSignal.any([this.signal, opening.signal])
    this.set({ loading: true, error: '', passwordRequest: null })
    const pdf = await this.load(source, signal)
    // A later call has taken over, and its state must not be overwritten.
    if (signal.aborted) return
    this.shown?.abort()
    this.shown = opening
    this.set({ pdf, loading: false, error: pdf ? '' : '无法读取此 PDF。文件可能损坏或受密码保护。' })
  }

  submitPassword(password: string): void {
    const { passwordRequest } = this.state
    this.set({ passwordRequest: null })
    passwordRequest?.answer(password)
  }

  private async load(source: string | Blob, signal: AbortSignal): Promise<PdfDocument | null> {
    const onPassword = (passwordRequest: PasswordRequest) =>
      this.set({ passwordRequest, error: passwordRequest.wasWrong ? '密码不正确，请重试。' : '' })
    try {
      const { openPdf } = await import('./pdf-engine.ts')
      return await openPdf(source, { onPassword, signal })
    } catch {
      return null
    }
  }
}
