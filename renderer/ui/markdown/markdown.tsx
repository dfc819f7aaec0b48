import type { Token } from 'markdown-it'
import { memo, type ReactNode, useMemo } from 'react'
import { isSafeWebLink } from '../../../common/links/index.ts'
import { classNames } from '../class-names.ts'
import { type Drawing, elements } from './elements.tsx'
import { GrowingMarkdown } from './growing-markdown.ts'
import { followLink, type OpenWebLink } from './link-clicks.ts'

interface MarkdownProps {
  text: string
  /** The text is still being written. */
  growing?: boolean
  /** Dollar signs enclose formulas. */
  formulas?: boolean
  /** Another object draws every block anew, so it should be a constant. */
  drawing?: Partial<Drawing>
  onWebLink?: OpenWebLink
  className?: string
  /** Follows the text, within reach of its jumps. */
  children?: ReactNode
}

const plainDrawing: Drawing = {
  text: text => text,
  link: (href, children) => {
    const link = isSafeWebLink(href)
    return link ? <a {...link}>{children}</a> : children
  },
  // Drawing a picture would tell its host that the text was read, so a caller has to ask for that.
  image: (_src, alt) => alt,
  inlineCode: text => <code>{text}</code>,
  codeBlock: ({ text }) => (
    <pre>
      <code>{text}</code>
    </pre>
  ),
}

/** Draws Markdown as elements. HTML in the text stays text. */
export function Markdown({ text, growing = false, formulas, drawing, onWebLink, className, children }: MarkdownProps) {
  const parsed = useMemo(() => new GrowingMarkdown({ formulas }), [formulas])
  const blocks = useMemo(() => parsed.update(text, growing), [parsed, text, growing])
  const wholeDrawing = useMemo(() => ({ ...plainDrawing, ...drawing }), [drawing])
  const growingIndex = growing ? blocks.length - 1 : -1
  return (
    <div className={classNames('vrd-prose', className)} onClickCapture={event => followLink(event, onWebLink)}>
      {blocks.map(({ tokens }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: A block keeps its place while its text changes.
        <BlockView key={index} tokens={tokens} drawing={wholeDrawing} growing={index === growingIndex} />
      ))}
      {children}
    </div>
  )
}

const BlockView = memo(function BlockView(props: { tokens: Token[]; drawing: Drawing; growing: boolean }) {
  return elements(props.tokens, props.drawing, props.growing)
})
