/** The last two are those of Chromium's own PDF viewer, and closed to web pages anyway. */
const documentSchemes = /^(https?|blob|data|about|chrome|chrome-extension):/

/**
 * The rules see only what goes to a server. For any other scheme Chromium would start another program, or put an error
 * page in the place of one that may hold a form.
 */
export function stayOnTheWeb(): void {
  navigation.addEventListener('navigate', event => {
    if (!documentSchemes.test(event.destination.url)) event.preventDefault()
  })
}

/** Runs ahead of the document. The page around it hears, as ever, that its frame has loaded. */
export function blankDataFrame(): void {
  if (window === top || location.protocol !== 'data:') return
  stop()
  location.replace('about:blank')
}
