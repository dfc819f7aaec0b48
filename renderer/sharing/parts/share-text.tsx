import { stripStickerMarkers } from '../../collaboration/index.ts'
import { type Code, type Drawing, Markdown, useColouredCode } from '../../ui/index.ts'

const asItIs = (text: string) => text

/** The text is another person's: nothing in it leads anywhere or is fetched. */
const drawing: Partial<Drawing> = {
  link: (_href, children) => children,
  image: (_src, alt) => `[图片：${alt || '未选择'}]`,
  codeBlock: code => <SharedCode {...code} language={code.language || 'plaintext'} />,
}

export function ShareText({ text }: { text: string }) {
  return <Markdown className="vrd-share-text" formulas text={stripStickerMarkers(text)} drawing={drawing} />
}

function SharedCode(code: Code) {
  const { content } = useColouredCode(code, asItIs)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
    <pre tabIndex={0}>
      <code>{content}</code>
    </pre>
  )
}
