import { createRef, useLayoutEffect } from 'react'
import { type CancelTimer, Store, useOwnedStore } from '../../base/index.ts'
import { captureReadingPlace, driftOf, type ReadingPlace, readTextOf, revealTimelineAnchor } from './anchors.ts'
import { NearTurns, waitingTurnOf } from './near-turns.ts'
import { listenForGestures } from './scroll-gestures.ts'
import { beginsSelection, isSelectingText } from './text-selection.ts'

export interface TimelineAnchor extends ReadingPlace {
  /** It holds only until the user next scrolls or jumps, so that a restore never fights them. */
  intent: number
}

const atEndPx = 4
const echoPx = 0.5
const leastCorrectionPx = 0.1
const jumpMarginPx = 20
const restMs = 100

/** Follows the newest content while the user is at the end, and holds what they read in its place otherwise. */
export class TimelineScroll extends Store<{ atLatest: boolean }> {
  readonly viewport = createRef<HTMLDivElement>()
  readonly content = createRef<HTMLDivElement>()
  /** A scroll that the user began is under way. */
  readonly userIntent = { current: false }
  readonly nearTurns = new NearTurns({
    viewport: this.viewport,
    content: this.content,
    keepPlace: change => {
      const anchor = this.capture()
      change()
      this.restore(anchor)
    },
  })
  private key?: string
  private following = true
  private intent = 0
  private pointerSelecting = false
  private holdsScrollBar = false
  /** What we last wrote, to know its scroll event from the user's. */
  private expectedTop?: number
  private lastTop = 0
  private lastAnchor?: TimelineAnchor
  private resize?: { anchor?: TimelineAnchor }
  /** Of a layout change. It outlasts the late size changes that follow one, until the user does something. */
  private pinned?: TimelineAnchor
  private frame = 0
  /** There until the view has come to rest after a scroll. */
  private cancelRest?: CancelTimer

  constructor() {
    super({ atLatest: true })
  }

  protected override onStart(): void {
    const viewport = this.viewport.current
    const content = this.content.current
    if (!viewport || !content) return
    const { signal } = this
    listenForGestures(viewport, signal, upwards => this.onGesture(viewport, upwards))
    viewport.addEventListener('scroll', () => this.onScroll(viewport), { signal })
    viewport.addEventListener('scrollend', () => this.onScrollEnd(), { signal })
    viewport.addEventListener('pointerdown', event => this.onPress(event), { capture: true, signal })
    document.addEventListener('selectionchange', () => this.onSelection(), { signal })
    document.addEventListener('copy', () => this.nearTurns.drawSelected(), { capture: true, signal })
    document.addEventListener('pointerup', () => this.onRelease(), { capture: true, signal })
    document.addEventListener('pointercancel', () => this.onRelease(), { capture: true, signal })
    window.addEventListener('blur', () => this.onRelease(), { signal })

    const sizes = new ResizeObserver(() => {
      this.restore(this.lastAnchor)
      this.nearTurns.updateBeforePaint()
    })
    sizes.observe(viewport)
    sizes.observe(content)
    this.endWithView(
      () => sizes.disconnect(),
      () => cancelAnimationFrame(this.frame),
    )
  }

  /** Another conversation starts at its end. */
  show(key: string, active: boolean): void {
    if (key !== this.key) {
      this.key = key
      this.lastAnchor = undefined
      this.pinned = undefined
      this.resize = undefined
      this.pointerSelecting = false
      this.userIntent.current = false
      this.following = true
    }
    if (active) this.restore(this.lastAnchor)
  }

  readonly capture = (): TimelineAnchor | undefined => {
    const viewport = this.viewport.current
    if (this.following || !viewport?.clientHeight || !this.content.current) return undefined
    const place = captureReadingPlace(viewport, this.content.current)
    // Probing the screen for text can take half a frame, and in a moving view nobody misses a line.
    return place && { ...place, text: this.cancelRest ? undefined : readTextOf(viewport), intent: this.intent }
  }

  readonly restore = (given?: TimelineAnchor): void => {
    const viewport = this.viewport.current
    if (!viewport?.clientHeight) return
    if (this.following) {
      this.followLatest()
    } else {
      const anchor = this.resize ? this.resize.anchor : (this.pinned ?? given)
      const drift = anchor?.intent === this.intent ? driftOf(anchor, viewport) : 0
      if (Math.abs(drift) > leastCorrectionPx) this.scrollTo(viewport, viewport.scrollTop + drift)
      if (!this.resize) this.remember()
    }
    this.set({ atLatest: isAtEnd(viewport) })
  }

  readonly jumpToLatest = (): void => {
    if (isSelectingText(this.content.current)) document.getSelection()?.removeAllRanges()
    this.pointerSelecting = false
    this.userIntent.current = false
    this.followLatest()
  }

  /** Returns false when the message isn't loaded. */
  jumpToMessage(id: string): boolean {
    const viewport = this.viewport.current
    const target =
      viewport &&
      (viewport.querySelector(`[data-user-message-id="${CSS.escape(id)}"]`) ?? revealTimelineAnchor(viewport, id))
    if (!viewport || !target) return false
    this.userIntent.current = false
    this.intent++
    const distance = target.getBoundingClientRect().top - viewport.getBoundingClientRect().top
    this.scrollTo(viewport, viewport.scrollTop + distance - jumpMarginPx)
    this.stayHere()
    const waitingTurn = waitingTurnOf(target)
    // Callers jump from their layout effects, where nothing can be drawn at once.
    if (waitingTurn) queueMicrotask(() => this.finishJump(waitingTurn, id))
    else if (id.startsWith('hitl:')) flash(target.closest('[data-timeline-item-id]') ?? target)
    return true
  }

  /** Before older turns are put in front. */
  readonly preserveHistory = (): void => {
    this.following = false
    this.remember()
  }

  readonly beginResize = (): void => {
    this.pinned = undefined
    this.resize ??= { anchor: this.capture() }
  }

  readonly endResize = (): void => {
    this.restore()
    this.resize = undefined
    this.remember()
  }

  /** Call it just before the layout changes. Panes measure themselves a frame later, so it holds on for two. */
  readonly preserveLayout = (): void => {
    cancelAnimationFrame(this.frame)
    const captured = this.pinned ?? this.capture()
    this.pinned = captured && { ...captured, text: undefined }
    this.resize ??= { anchor: this.pinned }
    this.frame = requestAnimationFrame(() => {
      this.restore()
      this.frame = requestAnimationFrame(() => {
        const anchor = this.resize?.anchor
        this.restore()
        this.resize = undefined
        if (anchor?.intent === this.intent) this.lastAnchor = anchor
      })
    })
  }

  private followLatest(): void {
    const viewport = this.viewport.current
    if (!viewport || this.isSelecting()) return
    this.lastAnchor = undefined
    this.pinned = undefined
    this.following = true
    this.scrollTo(viewport, viewport.scrollHeight)
  }

  private finishJump(turn: Element, id: string): void {
    this.nearTurns.draw(turn)
    if (!waitingTurnOf(turn)) this.jumpToMessage(id)
  }

  private onGesture(viewport: HTMLElement, upwards: boolean): void {
    // It moves nothing, so no scroll event would ever switch following on again.
    if (this.following && isAtEnd(viewport) && !(upwards && viewport.scrollTop > 0)) return
    this.resize = undefined
    this.userIntent.current = true
    this.intent++
    this.stayHere()
  }

  private onScroll(viewport: HTMLElement): void {
    const isEcho = this.expectedTop !== undefined && Math.abs(viewport.scrollTop - this.expectedTop) <= echoPx
    this.expectedTop = undefined
    // The focus and a footnote scroll without a gesture. The turns that this draws must not pull the view back.
    const hasLeftEnd = viewport.scrollTop < this.lastTop && !isAtEnd(viewport)
    this.lastTop = viewport.scrollTop
    if (!isEcho && !this.resize) {
      if (this.userIntent.current || hasLeftEnd) this.following = isAtEnd(viewport) && !this.isSelecting()
      this.pinned = hasLeftEnd ? undefined : this.pinned
      this.cancelRest?.()
      this.cancelRest = this.timers.after(restMs, () => this.onRest(viewport))
      this.remember()
    }
    this.nearTurns.updateBeforePaint()
    this.set({ atLatest: isAtEnd(viewport) })
  }

  private onRest(viewport: HTMLElement): void {
    this.cancelRest = undefined
    // A place that has moved is still needed: the next frame brings it back, and remembers it anew.
    if (this.lastAnchor && Math.abs(driftOf(this.lastAnchor, viewport)) < 1) this.remember()
  }

  private onScrollEnd(): void {
    // Each of our own corrections ends a scroll too, also in the middle of the user's drag.
    if (!this.holdsScrollBar) this.userIntent.current = false
  }

  private onPress(event: PointerEvent): void {
    this.holdsScrollBar = event.button === 0 && event.target === this.viewport.current
    if (!beginsSelection(event, this.content.current)) return
    this.pointerSelecting = true
    this.remember()
  }

  private onRelease(): void {
    this.pointerSelecting = false
    this.holdsScrollBar = false
    this.onSelection()
  }

  private onSelection(): void {
    if (isSelectingText(this.content.current)) this.stayHere()
  }

  private isSelecting(): boolean {
    return this.pointerSelecting || isSelectingText(this.content.current)
  }

  private stayHere(): void {
    this.pinned = undefined
    this.following = false
    this.remember()
  }

  private remember(): void {
    this.lastAnchor = this.capture()
  }

  private scrollTo(viewport: HTMLElement, top: number): void {
    viewport.scrollTop = top
    this.expectedTop = viewport.scrollTop
    this.lastTop = viewport.scrollTop
    this.set({ atLatest: isAtEnd(viewport) })
  }
}

function isAtEnd({ scrollHeight, clientHeight, scrollTop }: HTMLElement): boolean {
  return scrollHeight - clientHeight - scrollTop <= atEndPx
}

function flash(element: Element): void {
  element.animate({ outline: ['2px solid #168277', '2px solid transparent'] }, 1000)
}

/** `key` names the conversation that is shown. The elements of `viewport` and `content` must stay for good. */
export function useTimelineScroll(key: string, active: boolean): TimelineScroll {
  const scroll = useOwnedStore(() => new TimelineScroll())
  useLayoutEffect(() => scroll.show(key, active), [scroll, key, active])
  return scroll
}
