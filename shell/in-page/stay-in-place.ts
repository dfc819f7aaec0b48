import { afterThePage } from './after-the-page.ts'
import { report } from './report.ts'

const linkOf = (event: Event) => event.composedPath().find(stop => stop instanceof HTMLAnchorElement)

/** Keeps a frame from opening windows, and the browser's own menu and drop handling from the user. */
export function stopBrowserGestures(): void {
  for (const name of ['click', 'auxclick'] as const) {
    afterThePage(name, event => {
      const link = linkOf(event)
      if (link?.href && !link.hasAttribute('download')) event.preventDefault()
    })
  }
  afterThePage('contextmenu', event => {
    const url = linkOf(event)?.href
    if (url && event.isTrusted && !event.defaultPrevented) {
      report({ kind: 'link-menu', url, x: event.clientX, y: event.clientY })
    }
    event.preventDefault()
  })
  // Chromium opens a file that nobody takes.
  afterThePage('dragover', event => {
    const target = event.composedPath()[0]
    const takesText = target instanceof Element && target.matches(':read-write, input[type=file]')
    if (!event.isTrusted || event.defaultPrevented || takesText || !event.dataTransfer) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  })
}

/** The main frame may reload and nothing else; its closing becomes a question, which the main process answers. */
export function guardMainFrame(): void {
  let reloading = false
  navigation.addEventListener('navigate', event => {
    if (event.navigationType === 'reload') {
      reloading = true
      report({ kind: 'reloading' })
    } else if (event.downloadRequest === null) event.preventDefault()
  })
  addEventListener('beforeunload', event => {
    if (!reloading) event.preventDefault()
    reloading = false
  })
}
