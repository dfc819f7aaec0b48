import { report } from './report.ts'

/** A pop-up's first document may be well under way when this runs, so each step is told even if it has passed. */
export function watchDocument(): void {
  const [timing] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  report({ kind: 'document', url: location.href, status: timing?.responseStatus ?? 0 })

  const parsed = () => {
    watchHead()
    report({ kind: 'dom-ready' })
  }
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', parsed, { once: true, capture: true })
  else parsed()

  const loaded = () => report({ kind: 'loaded' })
  if (document.readyState === 'complete') loaded()
  else addEventListener('load', loaded, { once: true })
}

function watchHead(): void {
  let title = ''
  let icons = ''
  const look = () => {
    if (title !== document.title) report({ kind: 'title', title: document.title })
    title = document.title
    const urls = faviconUrls()
    if (icons !== urls.join(' ')) report({ kind: 'favicons', urls })
    icons = urls.join(' ')
  }
  const everything = { subtree: true, childList: true, characterData: true, attributeFilter: ['href', 'rel'] }
  if (document.head) new MutationObserver(look).observe(document.head, everything)
  look()
}

function faviconUrls(): string[] {
  const named = [...document.querySelectorAll<HTMLLinkElement>('link[rel~=icon i][href]')].map(link => link.href)
  return named.length > 0 || !location.protocol.startsWith('http') ? named : [`${location.origin}/favicon.ico`]
}
