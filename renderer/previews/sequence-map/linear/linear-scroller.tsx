import {
  type PointerEvent,
  type ReactNode,
  type Ref,
  type RefObject,
  use,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useSharedRef } from '../../../ui/index.ts'
import { CentralIndexContext } from '../contexts.ts'
import { deepEqual } from '../layout/deep-equal.ts'
import type { Block } from './blocks.ts'
import { autoScrollStep, placeAt, scrollTopAt, scrollTopFor, totalHeight, visibleBlocks } from './scroll-window.ts'

interface LinearScrollerProps {
  ref: Ref<HTMLElement>
  blocks: Block[]
  height: number
  renderBlock: (block: Block) => ReactNode
}

const autoScrollEveryMs = 5

/** Draws the blocks in view. A spacer and the container's height stand for the others. */
export function LinearScroller({ ref, blocks, height, renderBlock }: LinearScrollerProps) {
  const scroller = useSharedRef(ref)
  const { linear, linearScrollToken } = use(CentralIndexContext)
  const [{ from, to }, setVisible] = useState({ from: 0, to: 5 })
  // Mounting measures the scroller twice, and would lay out every letter each time, all in one long task.
  const isMounted = useDeferredValue(true, false)
  const place = useRef({ base: 0, distance: 0 })
  const autoScroll = useAutoScroll(scroller)

  function followScroll() {
    const scrollTop = scroller.current?.scrollTop ?? 0
    place.current = placeAt(blocks, scrollTop)
    const visible = visibleBlocks(blocks, scrollTop, height)
    setVisible(before => (deepEqual(before, visible) ? before : visible))
  }

  const scrollTo = useEffectEvent((top: number | undefined) => {
    scroller.current?.scrollTo({ top })
    followScroll()
  })
  const scrollToRequested = useEffectEvent(() => scrollTo(scrollTopFor(blocks, linear)))

  useLayoutEffect(() => {
    if (height > 0) scrollTo(scrollTopAt(blocks, place.current))
  }, [blocks, height])

  useLayoutEffect(() => {
    if (linearScrollToken > 0) scrollToRequested()
  }, [linearScrollToken])

  return (
    <section
      ref={scroller}
      className="la-vz-linear-scroller"
      aria-label="线性图谱"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard.
      tabIndex={0}
      onScroll={followScroll}
      onPointerOver={autoScroll}
    >
      <div className="la-vz-seqblock-container" style={{ height: totalHeight(blocks) }}>
        <div className="la-vz-seqblock-padding-top" style={{ height: blocks[from]?.y }} />
        {isMounted && blocks.slice(from, to).map(renderBlock)}
      </div>
    </section>
  )
}

/** Scrolls while a drag is near the top or the bottom. Returns the handler that sets the speed. */
function useAutoScroll(scroller: RefObject<HTMLElement | null>): (event: PointerEvent) => void {
  const [step, setStep] = useState(0)

  useEffect(() => {
    if (step === 0) return
    const timer = setInterval(() => scroller.current?.scrollBy(0, step), autoScrollEveryMs)
    // The button may be let go outside the scroller, where no pointer-over tells of it.
    const stop = () => setStep(0)
    addEventListener('mouseup', stop)
    return () => {
      clearInterval(timer)
      removeEventListener('mouseup', stop)
    }
  }, [step, scroller])

  return ({ buttons, clientY, currentTarget }) => {
    const { top, height } = currentTarget.getBoundingClientRect()
    setStep(buttons === 1 ? autoScrollStep((clientY - top) / height) : 0)
  }
}
