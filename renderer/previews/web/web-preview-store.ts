import { createRef } from 'react'
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { LocalPreviewRequest, LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { askDesktop, Store } from '../../base/index.ts'
import { followPreviewBounds, previewBoundsOf } from './preview-bounds.ts'

interface WebPreviewDependencies {
  desktop: Pick<DesktopApi, 'browserPreview' | 'onBrowserPreview'>
  /** The page links to another one of the project. It never goes there by itself. */
  onFile: (path: string) => void
}

interface WebPreviewState {
  /** Of the newest opening. */
  id: string
  page?: LocalPreviewState
  openError?: string
  address: string
  stopped: boolean
}

/** The main process words this refusal only as its code. */
const blockedPathText = '路径不符合本地预览的安全规则，或指向项目之外。'

/** The page that the desktop lays over the placeholder. Each reload or change of target opens a new one. */
export class WebPreviewStore extends Store<WebPreviewState> {
  readonly placeholder = createRef<HTMLDivElement>()
  private target?: LocalPreviewTarget
  /** Where a link or the address field has led. It stays, whatever the host shows next. */
  private website?: LocalPreviewTarget
  private opening?: AbortController

  constructor(private readonly dependencies: WebPreviewDependencies) {
    super({ id: '', address: '', stopped: false })
  }

  protected override onStart(): void {
    this.endWithView(
      this.dependencies.desktop.onBrowserPreview(page => this.take(page)),
      () => this.opening?.abort(),
    )
  }

  show(target: LocalPreviewTarget): void {
    if (JSON.stringify(target) === JSON.stringify(this.target)) return
    this.target = target
    if (!this.website && !this.state.stopped) void this.reload()
  }

  async reload(): Promise<void> {
    const target = this.website ?? this.target
    const placeholder = this.placeholder.current
    if (!target || !placeholder) return
    this.opening?.abort()
    this.opening = new AbortController()
    const { signal } = this.opening
    const id = newId()
    const close = () => void this.send({ kind: 'close', id })
    signal.addEventListener('abort', close)
    this.set({ id, page: undefined, openError: undefined, stopped: false })

    const result = await this.send({ kind: 'open', id, target, bounds: previewBoundsOf(placeholder) })
    if (signal.aborted) close()
    else if (!result.ok) this.set({ openError: result.code === 'PATH_BLOCKED' ? blockedPathText : result.message })
    else followPreviewBounds(placeholder, signal, bounds => void this.send({ kind: 'bounds', id, bounds }))
  }

  stop(): void {
    this.opening?.abort()
    this.set({ stopped: true })
  }

  go(kind: 'back' | 'forward'): void {
    void this.send({ kind, id: this.state.id })
  }

  typeAddress(address: string): void {
    this.set({ address })
  }

  submitAddress(): void {
    const typed = this.state.address.trim()
    const url = websiteUrlOf(typed)
    if (url) this.visit({ kind: 'website', url })
    else if (typed) this.set({ openError: '请输入有效的 HTTP 或 HTTPS 网址。' })
  }

  private visit(website: LocalPreviewTarget): void {
    this.website = website
    void this.reload()
  }

  private take(page: LocalPreviewState): void {
    if (page.id !== this.state.id || this.state.stopped) return
    // A page that only changes its title leaves alone what is being typed, and what was wrong with it.
    const hasMoved = page.url !== '' && page.url !== this.state.page?.url
    this.set(hasMoved ? { page, address: page.url, openError: undefined } : { page })
    if (page.target?.kind === 'localHtml') this.dependencies.onFile(page.target.path)
    else if (page.target) this.visit(page.target)
  }

  private send(request: LocalPreviewRequest) {
    return askDesktop(() => this.dependencies.desktop.browserPreview(request), '无法打开预览，请重试。')
  }
}

function websiteUrlOf(typed: string): string | undefined {
  const url = URL.parse(/^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `https://${typed}`)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}
