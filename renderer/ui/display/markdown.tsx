import MarkdownIt, { type Token } from 'markdown-it'
import { createElement, Fragment, type ReactNode, useMemo } from 'react'
import { classNames } from '../class-names.ts'

interface Drawing {
  link: (href: string, children: ReactNode) => ReactNode
  image: (src: string, alt: string) => ReactNode
}

interface MarkdownProps extends Partial<Drawing> {
  text: string
  className?: string
}

const parser = new MarkdownIt({ linkify: true })

const drawLink: Drawing['link'] = (href, children) => <a href={href}>{children}</a>
// Drawing a picture would tell its host that the text was read, so a caller has to ask for that.
const drawDescription: Drawing['image'] = (_src, alt) => alt

/** Draws Markdown as elements. HTML in the text stays text. */
export function Markdown({ text, className, link = drawLink, image = drawDescription }: MarkdownProps) {
  const tokens = useMemo(() => parser.parse(text, {}), [text])
  return createElement('div', { className: classNames('vrd-prose', className) }, ...elements(tokens, { link, image }))
}

/** The parser's list is flat: a list item or a cell has one token for its start and one for its end. */
function elements(tokens: Token[], drawing: Drawing): ReactNode[] {
  const outermost: ReactNode[] = []
  const open: { start: Token; children: ReactNode[] }[] = []
  for (const token of tokens) {
    if (token.nesting === 1) {
      open.push({ start: token, children: [] })
      continue
    }
    const ended = token.nesting === -1 ? open.pop() : undefined
    const siblings = open.at(-1)?.children ?? outermost
    siblings.push(ended ? container(ended.start, group(ended.children), drawing) : leaf(token, drawing))
  }
  return outermost
}

function group(children: ReactNode[]): ReactNode {
  return createElement(Fragment, null, ...children)
}

function container(start: Token, children: ReactNode, drawing: Drawing): ReactNode {
  // The paragraph of a tight list's item.
  if (start.hidden) return children
  if (start.tag === 'a') return drawing.link(String(start.attrGet('href')), children)
  if (start.tag === 'ol') return <ol start={Number(start.attrGet('start') ?? 1)}>{children}</ol>
  const textAlign = start.attrGet('style')?.toString().replace('text-align:', '')
  return createElement(start.tag, textAlign ? { style: { textAlign } } : null, children)
}

function leaf(token: Token, drawing: Drawing): ReactNode {
  switch (token.type) {
    case 'inline':
      return group(elements(token.children ?? [], drawing))
    case 'softbreak':
      return '\n'
    case 'hardbreak':
    case 'hr':
      return createElement(token.tag)
    case 'code_inline':
      return <code>{token.content}</code>
    case 'fence':
    case 'code_block':
      return (
        <pre>
          <code>{token.content}</code>
        </pre>
      )
    case 'image':
      return drawing.image(String(token.attrGet('src')), token.content)
    default:
      return token.content
  }
}
