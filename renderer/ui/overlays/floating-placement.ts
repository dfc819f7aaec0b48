/*
 * Computes where a panel goes and how tall it may be, from plain pixel boxes and without touching
 * the document. The placement gives a wanted corner, which is then pushed inside the window's
 * margins. Height and position both ask `flipsBelow`, so they agree on the side.
 */
import { clamp } from '../../../lib/pure/clamp.ts'

export type FloatingPlacement = 'auto' | 'above' | 'above-start'

/** `below-start` is what `auto` means for the pickers that hang under their trigger. */
export type PanelPlacement = FloatingPlacement | 'below-start'

interface Size {
  width: number
  height: number
}

interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

const gapPx = 6
const windowMarginPx = 8
const leastRoomAbovePx = 80
const tallestAbovePx = 360
/**
 * Wins over the window's height: in a window 90 pixels high the limit is 100, not 74.
 */
const shortestLimitPx = 100

export function isAbove(placement: PanelPlacement): boolean {
  return placement === 'above' || placement === 'above-start'
}

/** Asked before `panelPosition`, because the limit changes the panel's size. */
export function panelMaxHeight(placement: PanelPlacement, trigger: Box, window: Size): number {
  if (!isAbove(placement)) return Math.max(shortestLimitPx, window.height - 2 * windowMarginPx)
  const room = flipsBelow(trigger, window) ? window.height - trigger.bottom : trigger.top
  // A trigger at 80 leaves 80 - 6 - 8 = 66 pixels; one at 500 would leave 486, which is cut to
  // 360.
  return clamp(room - gapPx - windowMarginPx, 0, tallestAbovePx)
}

export function panelPosition(placement: PanelPlacement, trigger: Box, panel: Size, window: Size) {
  return {
    left: keepInside(wantedLeft(placement, trigger, panel, window), window.width - panel.width),
    top: keepInside(wantedTop(placement, trigger, panel, window), window.height - panel.height),
  }
}

function flipsBelow(trigger: Box, window: Size): boolean {
  // Little room above isn't enough to flip: there must also be more below. In a window 600 high, a
  // trigger from 79 to 99 has 501 below and flips.
  return trigger.top < leastRoomAbovePx && window.height - trigger.bottom > trigger.top
}

function wantedLeft(placement: PanelPlacement, trigger: Box, panel: Size, window: Size): number {
  if (placement === 'above') return (trigger.left + trigger.right - panel.width) / 2
  if (placement !== 'auto') return trigger.left
  const fitsAtRight = trigger.right + gapPx + panel.width + windowMarginPx <= window.width
  // The left side isn't checked for room. `keepInside` moves a panel that doesn't fit there back
  // into the window, if need be over the trigger.
  return fitsAtRight ? trigger.right + gapPx : trigger.left - gapPx - panel.width
}

function wantedTop(placement: PanelPlacement, trigger: Box, panel: Size, window: Size): number {
  if (placement === 'auto') return trigger.top
  const below = placement === 'below-start' || flipsBelow(trigger, window)
  return below ? trigger.bottom + gapPx : trigger.top - gapPx - panel.height
}

function keepInside(wanted: number, freeRoom: number): number {
  // A panel 100 high in a window of 600 has 500 free, so a wanted top of 570 becomes 492.
  return clamp(wanted, windowMarginPx, freeRoom - windowMarginPx)
}
