/*
 * Shows a user's text as Markdown and folds it to fifteen lines when it is taller, with a button
 * to open it. The height is measured from the rendered text and measured again when its size
 * changes, so the button comes and goes with the width of the window.
 */
import { useId, useLayoutEffect, useRef, useState } from 'react'
import { Button, type OpenFile, type OpenWebLink } from '../../../ui/index.ts'
import { AgentMarkdown } from '../../markdown/agent-markdown.tsx'

interface UserBubbleProps {
  text: string
  onFile?: OpenFile
  onWebLink?: OpenWebLink
}

const foldedLines = 15

export function UserBubble(props: UserBubbleProps) {
  // Another text starts folded again.
  return <FoldingBubble key={props.text} {...props} />
}

function FoldingBubble({ text, onFile, onWebLink }: UserBubbleProps) {
  const viewportId = useId()
  const [expanded, setExpanded] = useState(false)
  const { body, foldedHeight } = useFoldedHeight()
  return (
    <div className="vrd-user-bubble" data-keeps-turn={expanded || undefined}>
      <div
        id={viewportId}
        className="vrd-user-text-viewport"
        style={{ maxHeight: expanded ? undefined : foldedHeight }}
      >
        <div ref={body} className="vrd-user-text-body">
          <AgentMarkdown text={text} onFile={onFile} onWebLink={onWebLink} />
        </div>
      </div>
      {foldedHeight !== undefined && (
        <Button
          variant="ghost"
          size="sm"
          className="vrd-user-text-toggle"
          aria-expanded={expanded}
          aria-controls={viewportId}
          onClick={() => setExpanded(!expanded)}
        >
          {expanded ? '收起' : '展开全文'}
        </Button>
      )}
    </div>
  )
}

/** The height is absent while the text is short enough to stand whole. */
function useFoldedHeight() {
  const body = useRef<HTMLDivElement>(null)
  const [foldedHeight, setFoldedHeight] = useState<number>()

  // Measures before the browser paints, so that a long text isn't seen whole for a moment.
  useLayoutEffect(() => {
    const element = body.current
    const prose = element?.querySelector('.chat-md-body')
    if (!element || !prose) return
    const measure = () => {
      // The body is measured, not the viewport around it, since the viewport is what carries the
      // height limit.
      const { width, height } = element.getBoundingClientRect()
      // With lines of 22 pixels the limit is 330. The one pixel of tolerance below leaves a text
      // of 330.5 whole, while sixteen lines, 352, are folded. A line height that is no number
      // changes nothing.
      const limit = foldedLines * Number.parseFloat(getComputedStyle(prose).lineHeight)
      // A hidden bubble has no size, and keeps what it had.
      if (width > 0 && !Number.isNaN(limit)) setFoldedHeight(height > limit + 1 ? limit : undefined)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  return { body, foldedHeight }
}
