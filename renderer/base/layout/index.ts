export { ResizablePanel } from './resizable-panel.tsx'
export { useMeasuredWidth } from './use-measured-width.ts'
export { useStoredNumber } from './use-stored-number.ts'
export { useWheelToHorizontalScroll } from './use-wheel-to-horizontal-scroll.ts'
