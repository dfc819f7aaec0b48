/*
 * Turns the raw record of a web search or fetch into source cards, or into an alert if the call
 * failed. The failure is asked for first, and only without one are the sources parsed from the
 * same detail.
 */
import type { MouseEvent } from 'react'
import { asksForNewWindow, type OpenWebLink } from '../../../ui/index.ts'
import { parseWebToolResult, type WebSource, webToolErrorMessage } from './web-tool-result.ts'
import './web-sources.css'

/** Draws nothing unless the detail is the record of a web search or fetch. */
export function WebSources({ detail, onWebLink }: { detail: string | undefined; onWebLink?: OpenWebLink }) {
  const failure = webToolErrorMessage(detail)
  if (failure) {
    return (
      <p className="vrd-web-failure" role="alert">
        {failure}
      </p>
    )
  }
  // Undefined and an empty list differ: the first draws nothing, the second says that no source
  // was found.
  const sources = parseWebToolResult(detail)
  if (!sources) return null
  return (
    <section className="vrd-web-sources" aria-label="网页来源">
      {sources.map(source => (
        <SourceCard key={source.source_id} source={source} onWebLink={onWebLink} />
      ))}
      {sources.length === 0 && <small>没有找到可用的网页来源。</small>}
    </section>
  )
}

function SourceCard({ source: { title, url, snippet }, onWebLink }: { source: WebSource; onWebLink?: OpenWebLink }) {
  function open(event: MouseEvent) {
    // Without a handler the browser follows the link itself. With one, its default has to be
    // prevented, or the page would open a second time.
    if (!onWebLink) return
    event.preventDefault()
    onWebLink(url, asksForNewWindow(event))
  }
  return (
    <a href={url} target="_blank" rel="noopener noreferrer" onClick={open}>
      <b>{title || url}</b>
      {snippet && <span>{snippet}</span>}
      <small>{url}</small>
    </a>
  )
}
