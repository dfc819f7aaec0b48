/*
 * Takes PNG pictures of the tab leased to the agent and returns them as data addresses.
 * `captureDisplayedFrame` wraps `captureFrame` with checks that the user can see the tab, before
 * and after, and tells `FrameFailures` how it went. The lease is likewise read before the picture
 * and compared after it, because phase, tab or epoch may change while the page is being captured.
 */
import { isDeepStrictEqual } from 'node:util'
import { DesktopError } from '../../../../common/errors/index.ts'
import { KeyedSingleFlight } from '../../../../lib/pure/waiting/single-flight.ts'
import { within } from '../../../../lib/waiting/within.ts'
import type { Guest } from '../../../../shell/index.ts'
import type { AccountBrowser } from '../../account-browser.ts'
import type { BrowserExecutionControl } from '../control/browser-execution-control.ts'
import { FrameFailures, type FrameSubject } from './frame-failures.ts'
import { drawPointerOverlay, type PointerMark } from './pointer-overlay.ts'

/**
 * Covers the whole of `takePicture`, so drawing the pointer and encoding count as well as the
 * capture itself.
 */
const captureLimitMs = 2000

export interface CapturedFrame {
  taskId: string
  tabId: string
  epoch: number
  capturedAt: number
  width: number
  height: number
  /** A data address. */
  image: string
}

interface FramesDependencies {
  browser: AccountBrowser
  control: BrowserExecutionControl
  /** Fails unless the agent may act on it. */
  pageOf(taskId: string, tabId: string): Guest
}

/**
 * The code carries the reason, as in `FRAME_TAB_CHANGED`; the text for the user is the same for
 * each reason.
 */
class FrameError extends DesktopError {
  constructor(reason: string) {
    super(`FRAME_${reason}`, '网页预览暂不可用，正在重试。')
  }
}

/** Pictures of the tab that the agent holds, with its pointer. */
export class Frames {
  /**
   * Set from outside. While it is undefined, frames come without a pointer.
   */
  pointerForFrame: ((taskId: string) => PointerMark | undefined) | undefined
  private readonly captures = new KeyedSingleFlight<CapturedFrame>()
  private readonly failures: FrameFailures

  constructor(private readonly dependencies: FramesDependencies) {
    this.failures = new FrameFailures(dependencies.browser.dependencies.clock)
  }

  /**
   * Does not ask whether the user sees the tab; that is left to `captureDisplayedFrame`.
   */
  async captureFrame(taskId: string): Promise<CapturedFrame> {
    const { tabId, epoch } = this.requireHeld(taskId)
    const tab = this.dependencies.browser.tasks.get(taskId)?.requireTab(tabId)
    // Comes before `pageOf`, so that a crashed page is reported as `RENDERER_GONE` and not by
    // whatever `pageOf` may throw.
    if (tab?.state.error?.code === 'PAGE_CRASHED') throw new FrameError('RENDERER_GONE')
    const page = this.dependencies.pageOf(taskId, tabId)
    // Callers that ask for the same task, tab and epoch at once share one picture. The epoch in
    // the key keeps a new lease from receiving a picture begun under an old one.
    return this.captures.run(JSON.stringify([taskId, tabId, epoch]), async () => {
      const picture = await within(captureLimitMs, this.takePicture(taskId, page))
      if (!picture) throw new FrameError('CAPTURE_FAILED')
      // The lease may have moved on during the capture. A picture begun in epoch 3 is thrown away
      // if the epoch is 4 by now.
      this.requireHeld(taskId, { tabId, epoch })
      return { taskId, tabId, epoch, capturedAt: this.dependencies.browser.dependencies.clock.now(), ...picture }
    })
  }

  /** Only while the user has that very tab in front of them. */
  async captureDisplayedFrame(request: { taskId: string; epoch: number; tabId?: string }): Promise<CapturedFrame> {
    const { browser, control } = this.dependencies
    const { taskId, tabId, epoch } = request
    // Holds the tab id as requested, so failures of requests with and without one are counted
    // apart.
    const subject: FrameSubject = [browser.accountKey, taskId, tabId, epoch]
    try {
      this.checkDisplayed(taskId, this.requireHeld(taskId, request).tabId)
      const frame = await this.captureFrame(taskId)
      // Here a changed tab or a covered view is reported as `NOT_DISPLAYED`, since the request was
      // valid when it began.
      this.checkDisplayed(taskId, frame.tabId, 'NOT_DISPLAYED')
      this.failures.succeeded(subject)
      return frame
    } catch (thrown) {
      // Anything else that was thrown, by `pageOf` or the capture for instance, reaches the caller
      // as `FRAME_CAPTURE_FAILED`.
      const error = thrown instanceof FrameError ? thrown : new FrameError('CAPTURE_FAILED')
      this.failures.failed(subject, control.get(taskId)?.phase ?? 'idle', error.code)
      throw error
    }
  }

  /**
   * A field left out of `expected` falls back to the current value and so passes. A task without a
   * lease has no phase and fails with `PHASE_CHANGED`, which also wins when both epoch and tab
   * differ.
   */
  private requireHeld(taskId: string, expected: { tabId?: string; epoch?: number } = {}) {
    const { phase, tabId, epoch = 0 } = this.dependencies.control.get(taskId) ?? {}
    if (phase !== 'agent' || !tabId || (expected.epoch ?? epoch) !== epoch) throw new FrameError('PHASE_CHANGED')
    if ((expected.tabId ?? tabId) !== tabId) throw new FrameError('TAB_CHANGED')
    return { tabId, epoch }
  }

  private checkDisplayed(taskId: string, tabId: string, reason?: string): void {
    const { tasks, placement, dependencies } = this.dependencies.browser
    const task = tasks.get(taskId)
    if (task?.activeId !== tabId) throw new FrameError(reason ?? 'TAB_CHANGED')
    const isOnScreen = dependencies.window.isVisible() && !dependencies.window.isMinimized()
    if (!isOnScreen || !placement.isPresented(task)) throw new FrameError('NOT_DISPLAYED')
    if (!placement.isDisplayed(task)) throw new FrameError(reason ?? 'OBSCURED')
  }

  /**
   * The pointer is read before and after the capture, and drawn only if both readings are equal.
   */
  private async takePicture(taskId: string, page: Guest) {
    const pointer = this.pointerForFrame?.(taskId)
    const png = await page.capture()
    if (png.length === 0) throw new FrameError('CAPTURE_EMPTY')
    // A pointer that has moved meanwhile would be drawn where it no longer is.
    return encode(png, isDeepStrictEqual(pointer, this.pointerForFrame?.(taskId)) ? pointer : undefined)
  }
}

/**
 * Without a pointer the captured bytes are passed on as they are, with no decoding and encoding
 * again.
 */
async function encode(png: Uint8Array, pointer: PointerMark | undefined) {
  const { default: sharp } = await import('sharp')
  const { width, height } = await sharp(png).metadata()
  let bytes = Buffer.from(png)
  if (pointer) {
    // `ensureAlpha` guarantees the four bytes per pixel that the overlay and the swap count on.
    const pixels = swapRedAndBlue(await sharp(png).ensureAlpha().raw().toBuffer())
    const marked = swapRedAndBlue(drawPointerOverlay({ width, height, pixels }, pointer).pixels)
    bytes = await sharp(marked, { raw: { width, height, channels: 4 } })
      .png()
      .toBuffer()
  }
  return { width, height, image: `data:image/png;base64,${bytes.toString('base64')}` }
}

/** A `Bitmap` has blue first. */
function swapRedAndBlue(pixels: Uint8Array): Uint8Array {
  // `subarray` shares memory with `pixels`, so this changes the caller's buffer: 10, 130, 120, 255
  // becomes 120, 130, 10, 255. Doing it twice restores the order.
  for (let at = 0; at < pixels.length; at += 4) pixels.subarray(at, at + 3).reverse()
  return pixels
}
