import type { Token } from 'markdown-it'
import { memo, type ReactNode, useMemo } from 'react'
import { isSafeWebLink } from '../../../common/links/index.ts'
import { inBatches } from '../../../lib/pure/in-batches.ts'
import { classNames } from '../class-names.ts'
import { type Drawing, elements } from './elements.tsx'
import { type Block, GrowingMarkdown } from './growing-markdown.ts'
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

const blocksPerRun = 50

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
  return (
    <div className={classNames('vrd-prose', className)} onClickCapture={event => followLink(event, onWebLink)}>
      {inBatches(blocks, blocksPerRun).map((run, index, { length }) => (
        <Run
          // biome-ignore lint/suspicious/noArrayIndexKey: A run is nothing but its place.
          key={index}
          blocks={run}
          drawing={wholeDrawing}
          isFirst={index === 0}
          growing={growing && index === length - 1}
        />
      ))}
      {children}
    </div>
  )
}

interface RunProps {
  blocks: Block[]
  drawing: Drawing
  /** Most texts have no other, and need no element around it. */
  isFirst: boolean
  growing: boolean
}

/** At each change React and the browser visit all siblings of the changed block, so a long text stands in runs. */
const Run = memo(function Run({ blocks, drawing, isFirst, growing }: RunProps) {
  const views = blocks.map(({ tokens }, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: A block keeps its place while its text changes.
    <BlockView key={index} tokens={tokens} drawing={drawing} growing={growing && index === blocks.length - 1} />
  ))
  return isFirst ? views : <div className="vrd-prose-run">{views}</div>
}, isSameRun)

function isSameRun(before: RunProps, after: RunProps): boolean {
  return (
    before.drawing === after.drawing &&
    before.growing === after.growing &&
    before.blocks.length === after.blocks.length &&
    before.blocks.every(({ tokens }, index) => tokens === after.blocks[index]?.tokens)
  )
}

const BlockView = memo(function BlockView(props: { tokens: Token[]; drawing: Drawing; growing: boolean }) {
  return elements(props.tokens, props.drawing, props.growing)
})
