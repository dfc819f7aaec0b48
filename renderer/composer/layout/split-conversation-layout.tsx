/*
 * Lays the conversation beside a content area, with a splitter between them, and lets the
 * conversation fold to a strip. The measured body width and the mode give the width and its
 * limits; dragging stores a new width, which comes back through the next render. Around a drag or
 * fold a `ReadingPositionKeeper` captures the panes' positions first, restores them when the width
 * changes and lets go two frames after the end.
 */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { ResizablePanel, useMeasuredWidth, useStoredNumber } from '../../base/index.ts'
import type { TimelineScroll } from '../../timeline/index.ts'
import { IconButton } from '../../ui/index.ts'
import { asStoredWidth, conversationWidthOf, type SplitMode } from './conversation-width.ts'
import { ReadingPositionKeeper } from './reading-position-keeper.ts'
import './layout.css'

interface SplitConversationLayoutProps {
  /** Conversation and content stand side by side. */
  split: boolean
  contentVisible: boolean
  conversation: ReactNode
  /** The conversation's. */
  scroll?: TimelineScroll
  children: ReactNode
  mode?: 'default' | 'web' | 'files'
  /** In the files mode: a document is open. */
  previewOpen?: boolean
  onAvailableWidth?: (width: number) => void
  /** The conversation is a strip wherever it stands beside the content. */
  folded: boolean
  onFold: (folded: boolean) => void
}

/** The conversation beside files, a page or an application. Neither is made anew when the division changes. */
export function SplitConversationLayout(props: SplitConversationLayoutProps) {
  const { split, folded, mode = 'default', previewOpen = true } = props
  const body = useRef<HTMLDivElement>(null)
  const bodyWidth = useMeasuredWidth(body, 1000)
  // With no document open the files mode becomes `directory`, which has limits and a stored value
  // of its own.
  const { width, min, max, store } = useConversationWidth(
    mode === 'files' && !previewOpen ? 'directory' : mode,
    bodyWidth,
  )
  const keeper = useKeeper(props.scroll, width, folded)
  // Outside a split the fold doesn't count. A folded conversation is hidden, not unmounted, so it
  // keeps its state.
  const isFolded = split && folded

  // Reads the newest callback, so the effect below runs for a new width but not for a new
  // function.
  const reportWidth = useEffectEvent((available: number) => props.onAvailableWidth?.(available))
  useLayoutEffect(() => reportWidth(bodyWidth), [bodyWidth])

  const startResize = () => body.current && keeper.start(body.current)

  function toggleFold() {
    // Positions must be captured before the fold moves anything. The effect on `folded` in
    // `useKeeper` ends this resize, so the parent has to take the new value.
    startResize()
    props.onFold(!folded)
  }

  return (
    <div ref={body} className="vrd-split vrd-conversation-split" data-split={split ? '' : undefined}>
      <div
        className="vrd-conversation-column"
        data-folded={isFolded ? '' : undefined}
        style={split && !folded ? { width } : undefined}
      >
        {split && (
          <div className="vrd-bar">
            {!folded && <h2>对话</h2>}
            <IconButton
              icon="PanelLeft"
              label={folded ? '展开对话' : '折叠对话'}
              aria-expanded={!folded}
              onClick={toggleFold}
            />
          </div>
        )}
        <div className="vrd-conversation-column-body" hidden={isFolded}>
          {props.conversation}
        </div>
      </div>
      {split && !folded && (
        <ResizablePanel
          label="调整对话栏宽度"
          value={width}
          min={min}
          max={max}
          minContent={bodyWidth - max}
          autoFit={false}
          onChange={store}
          onResizeStart={startResize}
          onResizeEnd={() => keeper.end()}
        />
      )}
      <div className="vrd-workspace-content" hidden={!props.contentVisible}>
        {props.children}
      </div>
    </div>
  )
}

function useConversationWidth(mode: SplitMode, bodyWidth: number) {
  // The literal calls all four hooks on every render and only then picks one, so the order of
  // hooks stays the same when the mode changes.
  const [stored, setStored] = {
    default: useStoredNumber('vrd.conversationPaneWidth', 80, 720),
    web: useStoredNumber('vrd.webConversationPaneWidth', 240, 2400),
    files: useStoredNumber('vrd.fileConversationPaneWidth', 240, 2400),
    directory: useStoredNumber('vrd.dockedDirectoryWidth', 180, 480),
  }[mode]
  // In a 1005 px body, a directory split at 700 stores 1005 - 5 - 700 = 300, the other side's
  // width.
  const store = (width: number) => setStored(asStoredWidth(mode, bodyWidth, width))
  return { ...conversationWidthOf(mode, bodyWidth, stored), store }
}

function useKeeper(scroll: TimelineScroll | undefined, width: number, folded: boolean): ReadingPositionKeeper {
  const [keeper] = useState(() => new ReadingPositionKeeper())
  // Runs after each render and before the effects below, so they restore through the current
  // `scroll`.
  useLayoutEffect(() => {
    keeper.scroll = scroll
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new width moves what is read.
  useLayoutEffect(() => keeper.restore(), [keeper, width, folded])
  // biome-ignore lint/correctness/useExhaustiveDependencies: folding is a whole resize in one step.
  useLayoutEffect(() => keeper.end(), [keeper, folded])
  // Unmounting in the middle of a resize cancels the pending frame and disconnects the observer.
  useEffect(() => () => keeper.drop(), [keeper])
  return keeper
}
