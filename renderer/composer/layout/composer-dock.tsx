/*
 * Places the composer in a host element that is measured, so the styles can keep room for it, and
 * adds a jump button while the timeline isn't at its latest message.
 */
import type { ReactNode } from 'react'
import { useStore } from '../../base/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'
import { IconButton } from '../../ui/index.ts'
import { useComposerHeight } from './use-composer-height.ts'
import './composer-dock.css'

interface ComposerDockProps {
  scroll: TimelineScroll
  visible: boolean
  children: ReactNode
}

/** Floats over the end of the conversation, inside a `vrd-chat-workspace`. */
export function ComposerDock({ scroll, visible, children }: ComposerDockProps) {
  // While `visible` is false nothing is measured, and the sizes last set stay.
  const host = useComposerHeight(scroll, visible)
  const { atLatest } = useStore(scroll)
  return (
    <div ref={host} className="vrd-file-composer-host">
      {!atLatest && (
        <IconButton className="vrd-jump-latest" icon="ArrowDown" label="回到最新消息" onClick={scroll.jumpToLatest} />
      )}
      {children}
    </div>
  )
}
