import { lastSegment } from '../../../lib/pure/text/last-segment.ts'
import { report } from './report.ts'

/** A page can rename itself hundreds of times a second, and each report is drawn in the window and stored. */
const headPauseMs = 200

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
    const newTitle = document.title || fileName()
    if (title !== newTitle) report({ kind: 'title', title: newTitle })
    title = newTitle
    const urls = faviconUrls()
    if (icons !== urls.join(' ')) report({ kind: 'favicons', urls })
    icons = urls.join(' ')
  }
  const everything = { subtree: true, childList: true, characterData: true, attributeFilter: ['href', 'rel'] }
  if (document.head) new MutationObserver(paced(look)).observe(document.head, everything)
  look()
}

/** What a PDF or a text is called, which has no title of its own. */
function fileName(): string {
  if (document.contentType === 'text/html') return ''
  const name = lastSegment(location.pathname)
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

/** Runs it at once, and for the calls that come during its pause once more at the end. */
function paced(work: () => void): () => void {
  let isPausing = false
  let isWanted = false
  return function run() {
    isWanted = isPausing
    if (isPausing) return
    isPausing = true
    work()
    setTimeout(() => {
      isPausing = false
      if (isWanted) run()
    }, headPauseMs)
  }
}

function faviconUrls(): string[] {
  const named = [...document.querySelectorAll<HTMLLinkElement>('link[rel~=icon i][href]')].map(link => link.href)
  return named.length > 0 || !location.protocol.startsWith('http') ? named : [`${location.origin}/favicon.ico`]
}
