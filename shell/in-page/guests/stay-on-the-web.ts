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

/**
 * Chromium doesn't add the content policy to a document whose reply has a header with text such as Chinese in it, and
 * so lets a frame come this far.
 */
export function refuseDataFrame(contentPolicy: string): void {
  if (window !== top && location.protocol === 'data:' && /frame-src(?![^;]* data:)/.test(contentPolicy)) stop()
}
