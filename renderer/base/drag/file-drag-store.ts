import type { DragSource, DragTicket } from '../../../common/drive/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import { askDesktop } from '../ask-desktop.ts'
import { Store } from '../store/index.ts'
import { onWindowEvent } from '../window-events.ts'

interface FileDragState {
  phase: 'idle' | 'preparing' | 'ready' | 'error'
  status: string
}

/** What is known about dragging one file since the last reset. A late answer finds that its own has been replaced. */
interface Attempt {
  source?: DragSource
  ticket?: DragTicket
  isPreparing?: boolean
  /** A passive preparation may be declined, so one that is wanted while it runs has to follow it. */
  wantsAnother?: boolean
  /** The user has begun a drag. Until then nothing is said, whatever happens. */
  hasIntent?: boolean
}

export const savedVersionNote = '拖出的是已保存的版本'
const preparationFailed = '文件准备失败，请重新拖动重试。'
const renewBeforeExpiryMs = 3000

/** Keeps a ticket ready for one file, so that a drag can start at once. */
export class FileDragStore extends Store<FileDragState> {
  private attempt: Attempt = {}

  constructor() {
    super({ phase: 'idle', status: '' })
  }

  protected override onStart(): void {
    this.endWithView(
      onWindowEvent('vrd:account-changed', () => this.reset(this.attempt.source)),
      window.desktop.onExternalFileDragError(({ ticket, message }) => {
        if (ticket !== this.attempt.ticket?.ticket) return
        this.attempt.ticket = undefined
        this.set({ phase: 'error', status: message })
        void this.prepare({ passive: false })
      }),
      () => this.reset(),
    )
  }

  /** Without a source nothing can be dragged. */
  reset(source?: DragSource): void {
    release(this.attempt.ticket)
    this.attempt = { source }
    this.set({ phase: 'idle', status: '' })
  }

  async prepare({ passive }: { passive: boolean }): Promise<void> {
    const { attempt } = this
    const { source } = attempt
    if (!source || this.ticketLeftMs > renewBeforeExpiryMs) return
    attempt.wantsAnother = attempt.isPreparing && (attempt.wantsAnother || !passive)
    if (attempt.isPreparing) return
    const isAwaited = () => attempt.hasIntent && !passive
    attempt.isPreparing = true
    if (isAwaited()) this.set({ phase: 'preparing', status: '正在准备文件…' })
    const result = await askDesktop(
      () => window.desktop.prepareExternalFileDrag({ source, passive }),
      preparationFailed,
    )
    attempt.isPreparing = false

    if (attempt !== this.attempt) return release(result.ok ? result.value : undefined)
    if (result.ok) {
      release(attempt.ticket)
      attempt.ticket = result.value
      this.set({ phase: 'ready', status: attempt.hasIntent ? '文件已准备好，可拖出到其他应用' : '' })
    } else if (passive && attempt.wantsAnother) {
      await this.prepare({ passive: false })
    } else if (isAwaited()) {
      const isPostponed = hasCode(result, 'DRAG_DEFERRED') || hasCode(result, 'DRAG_BUSY')
      this.set(
        isPostponed ? { status: result.message } : { phase: 'error', status: result.message || preparationFailed },
      )
    }
  }

  /** Without a ticket the first drag only begins the preparation. */
  beginDrag({ dirty }: { dirty: boolean }): void {
    const { attempt } = this
    attempt.hasIntent = true
    if (attempt.ticket && this.ticketLeftMs > 0) {
      this.set({ status: dirty ? savedVersionNote : '' })
      window.desktop.startExternalFileDrag(attempt.ticket.ticket)
    } else {
      this.set({ status: '正在准备文件，完成后再拖一次' })
      void this.prepare({ passive: false })
    }
  }

  private get ticketLeftMs(): number {
    return (this.attempt.ticket?.expiresAt ?? 0) - Date.now()
  }
}

function release(ticket: DragTicket | undefined): void {
  if (ticket) window.desktop.releaseExternalFileDrag(ticket.ticket)
}
