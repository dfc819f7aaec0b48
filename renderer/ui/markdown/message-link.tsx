import { createContext, type MouseEvent, type ReactNode, use } from 'react'
import { isSafeWebLink, normalizeWebLink, parseLocalFileLink } from '../../../common/links/index.ts'

export type OpenFile = (path: string) => void

/** Without a way to open them, local files aren't links. */
export const FileLinkContext = createContext<OpenFile | undefined>(undefined)

interface MessageLinkProps {
  href: string
  /** Whether `/library` may lead to a page of the application where it doesn't name a file. */
  allowsPages?: boolean
  children: ReactNode
}

/** A link that leads to a local file, into its own text or to the public web. Any other is only its text. */
export function MessageLink({ href, allowsPages, children }: MessageLinkProps) {
  const onFile = use(FileLinkContext)
  const path = onFile && parseLocalFileLink(href)
  if (path) {
    const open = (event: MouseEvent) => {
      event.preventDefault()
      event.stopPropagation()
      onFile(path)
    }
    return (
      // Dragged elsewhere, it would leave an address that only this window knows.
      <a href={href} title={`在文件中打开：${path}`} draggable={false} onClick={open}>
        {children}
      </a>
    )
  }
  const isAllowed = (allowsPages && !onFile) || href.startsWith('#') || normalizeWebLink(href)
  const link = isAllowed && isSafeWebLink(href)
  return link ? <a {...link}>{children}</a> : children
}
