import type { Drawing } from './elements.tsx'
import type { OpenWebLink } from './link-clicks.ts'
import { Markdown } from './markdown.tsx'
import { FileLinkContext, MessageLink, type OpenFile } from './message-link.tsx'

interface MessageBodyProps {
  text: string
  isMarkdown?: boolean
  onFile?: OpenFile
  onWebLink?: OpenWebLink
}

const drawing: Partial<Drawing> = { link: (href, children) => <MessageLink href={href}>{children}</MessageLink> }

/** A person's message or a text file, drawn as it was written. */
export function MessageBody({ text, isMarkdown, onFile, onWebLink }: MessageBodyProps) {
  if (!isMarkdown) return <pre className="vrd-plain-text">{text}</pre>
  return (
    <FileLinkContext value={onFile}>
      <Markdown text={text} drawing={drawing} onWebLink={onWebLink} />
    </FileLinkContext>
  )
}
