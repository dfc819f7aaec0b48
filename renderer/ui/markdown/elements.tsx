import type { Token } from 'markdown-it'
import { createElement, Fragment, type ReactNode } from 'react'
import { Formula } from './formula.tsx'

export interface Code {
  text: string
  /** Empty when the block names none. */
  language: string
  growing: boolean
}

/** How the pieces are drawn that differ between the users of `Markdown`. */
export interface Drawing {
  text: (text: string) => ReactNode
  link: (href: string, children: ReactNode) => ReactNode
  image: (src: string, alt: string) => ReactNode
  inlineCode: (text: string) => ReactNode
  codeBlock: (code: Code) => ReactNode
}

/** The parser limits the nesting of blocks but not of emphasis, and thousands of levels end the page's process. */
const maxDepth = 120

/** The parser's list is flat: a list item or a cell has one token for its start and one for its end. */
export function elements(tokens: Token[], drawing: Drawing, growing: boolean): ReactNode {
  const outermost: ReactNode[] = []
  const open: { start: Token; children: ReactNode[] }[] = []
  let depth = 0
  for (const token of tokens) {
    depth += token.nesting
    if (token.nesting !== 0 && Math.max(depth, depth - token.nesting) > maxDepth) continue
    if (token.nesting === 1) {
      open.push({ start: token, children: [] })
      continue
    }
    const ended = token.nesting === -1 ? open.pop() : undefined
    const siblings = open.at(-1)?.children ?? outermost
    siblings.push(ended ? container(ended.start, group(ended.children), drawing) : leaf(token, drawing, growing))
  }
  return group(outermost)
}

/** A piece keeps its place while the text grows, so its position is its key. */
function group(children: ReactNode[]): ReactNode {
  if (children.length === 1) return children[0]
  return children.map((child, key) => (typeof child === 'string' ? child : createElement(Fragment, { key }, child)))
}

function container(start: Token, children: ReactNode, drawing: Drawing): ReactNode {
  // The paragraph of a tight list's item.
  if (start.hidden) return children
  switch (start.type) {
    case 'link_open':
      return drawing.link(String(start.attrGet('href')), children)
    case 'ordered_list_open':
      return <ol start={Number(start.attrGet('start') ?? 1)}>{children}</ol>
    case 'table_open':
      return (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: in a narrow pane the keyboard scrolls it.
        <div className="chat-md-table-wrap" tabIndex={0}>
          <table>{children}</table>
        </div>
      )
    case 'footnote_block_open':
      return <ol className="vrd-footnotes">{children}</ol>
    case 'footnote_open':
      return <li data-anchor={footnoteOf(start).note}>{children}</li>
    default: {
      const textAlign = start.attrGet('style')?.toString().replace('text-align:', '')
      return createElement(start.tag, textAlign ? { style: { textAlign } } : null, children)
    }
  }
}

function leaf(token: Token, drawing: Drawing, growing: boolean): ReactNode {
  switch (token.type) {
    case 'inline':
      return withTaskBox(token, elements(token.children ?? [], drawing, growing))
    case 'softbreak':
      return '\n'
    case 'hardbreak':
    case 'hr':
      return createElement(token.tag)
    case 'code_inline':
      return drawing.inlineCode(token.content)
    case 'fence':
    case 'code_block':
      return drawing.codeBlock({ text: token.content, language: /\S+/.exec(token.info)?.[0] ?? '', growing })
    case 'formula':
      return <Formula source={token.content} isBlock={token.block} />
    case 'image':
      return drawing.image(String(token.attrGet('src')), token.content)
    case 'footnote_ref':
      return <FootnoteMark {...footnoteOf(token)} />
    case 'footnote_anchor':
      return <FootnoteReturn {...footnoteOf(token)} />
    default:
      return drawing.text(token.content)
  }
}

function withTaskBox({ meta }: Token, text: ReactNode): ReactNode {
  if (typeof meta?.taskDone !== 'boolean') return text
  return (
    <label className="vrd-task">
      <input type="checkbox" checked={meta.taskDone} disabled />
      {text}
    </label>
  )
}

interface Footnote {
  number: number
  /** The anchors of the note, and of one of its marks in the text. */
  note: string
  mark: string
}

function footnoteOf({ meta }: Token): Footnote {
  const number = Number(meta?.id) + 1
  return { number, note: `footnote-${number}`, mark: `footnote-${number}-mark-${Number(meta?.subId ?? 0) + 1}` }
}

function FootnoteMark({ number, note, mark }: Footnote) {
  return (
    <a className="vrd-cite" href={`#${note}`} data-anchor={mark}>
      [{number}]
    </a>
  )
}

function FootnoteReturn({ mark }: Footnote) {
  return (
    <a className="vrd-footnote-return" href={`#${mark}`} aria-label="返回正文">
      ↩
    </a>
  )
}
