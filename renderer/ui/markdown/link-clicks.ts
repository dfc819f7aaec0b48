import type { MouseEvent } from 'react'
import { normalizeWebLink } from '../../../common/links/index.ts'

export type OpenWebLink = (url: string, newWindow: boolean) => void

export function asksForNewWindow({ metaKey, ctrlKey, shiftKey }: MouseEvent): boolean {
  return metaKey || ctrlKey || shiftKey
}

/** For the root of a text. The shell lets no link act by itself, not even one to a place in the page. */
export function followLink(event: MouseEvent<HTMLElement>, onWebLink: OpenWebLink | undefined): void {
  const href = (event.target as Element).closest('a[href]')?.getAttribute('href')
  if (!href) return
  const url = onWebLink && normalizeWebLink(href)
  if (!url && !href.startsWith('#')) return
  event.preventDefault()
  event.stopPropagation()
  if (url) onWebLink?.(url, asksForNewWindow(event))
  else findAnchor(event.currentTarget, href.slice(1))?.scrollIntoView({ block: 'center' })
}

/** Looks only within the one text: every message has its own first footnote and its own "结论". */
function findAnchor(root: HTMLElement, fragment: string): Element | undefined {
  const namesOf = (element: HTMLElement) => [element.id, element.dataset.anchor, headingAnchor(element)]
  const candidates = root.querySelectorAll<HTMLElement>('[id], [data-anchor], h1, h2, h3, h4, h5, h6')
  const wanted = fragment.toLowerCase()
  return [...candidates].find(element => namesOf(element).some(name => name && name.toLowerCase() === wanted))
}

/** Percent-encoded, as the parser leaves the addresses of links. */
function headingAnchor({ tagName, textContent }: HTMLElement): string | undefined {
  if (!/^H\d$/.test(tagName)) return undefined
  const words = textContent.replace(/[^\p{L}\p{N}\s_-]/gu, '').trim()
  return encodeURIComponent(words.toLowerCase().replace(/\s/g, '-'))
}
