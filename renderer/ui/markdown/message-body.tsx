import { useMemo } from 'react'
import type { Drawing } from './elements.tsx'
import type { OpenWebLink } from './link-clicks.ts'
import { Markdown } from './markdown.tsx'
import { FileLinkContext, MessageLink, type OpenFile } from './message-link.tsx'

interface MessageBodyProps {
  text: string
  isMarkdown?: boolean
  /** A constant. Without it a picture is only described. */
  drawPicture?: Drawing['image']
  onFile?: OpenFile
  onWebLink?: OpenWebLink
}

const drawLink: Drawing['link'] = (href, children) => <MessageLink href={href}>{children}</MessageLink>

/** A person's message or a text file, drawn as it was written. */
export function MessageBody({ text, isMarkdown, drawPicture, onFile, onWebLink }: MessageBodyProps) {
  const drawing = useMemo(() => ({ link: drawLink, ...(drawPicture && { image: drawPicture }) }), [drawPicture])
  if (!isMarkdown) return <pre className="vrd-plain-text">{text}</pre>
  return (
    <FileLinkContext value={onFile}>
      <Markdown text={text} drawing={drawing} onWebLink={onWebLink} />
    </FileLinkContext>
  )
}
