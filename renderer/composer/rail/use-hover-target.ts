import { useEffect, useState } from 'react'

interface HoverTarget {
  id: string
  marker: HTMLElement
  left: number
  middle: number
  /** The pointer or the focus has left, and may be on its way to the card. */
  isLeaving?: boolean
}

const leaveDelayMs = 180

/** The marker whose card is shown. A card belongs to the `scene` in which it opened. */
export function useHoverTarget(scene: string) {
  const [target, setTarget] = useState<HoverTarget & { scene: string }>()
  if (target && target.scene !== scene) setTarget(undefined)
  const hide = () => setTarget(undefined)

  useEffect(() => {
    if (!target) return
    const close = () => setTarget(undefined)
    const timer = target.isLeaving ? setTimeout(close, leaveDelayMs) : undefined
    window.addEventListener('resize', close)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('resize', close)
    }
  }, [target])

  function show(id: string, marker: HTMLElement, isLeaving = false) {
    const { left, top, height } = marker.getBoundingClientRect()
    setTarget({ id, marker, left, middle: top + height / 2, isLeaving, scene })
  }

  function followScroll(list: HTMLElement) {
    if (!target) return
    const box = list.getBoundingClientRect()
    const marker = target.marker.getBoundingClientRect()
    if (marker.top >= box.top && marker.bottom <= box.bottom) show(target.id, target.marker, target.isLeaving)
    else hide()
  }

  const setLeaving = (isLeaving: boolean) => setTarget(current => current && { ...current, isLeaving })
  return { target, show, hide, followScroll, stay: () => setLeaving(false), leave: () => setLeaving(true) }
}
