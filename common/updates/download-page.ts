/**
 * Builds the address of the download page, where a channel other than internal and latest, such as
 * beta, gets the stable page.
 */
export function downloadPageUrl(updateHost: string, channel: string): string {
  const page = channel === 'internal' ? 'vltest/' : `?channel=${channel === 'latest' ? 'latest' : 'stable'}`
  return new URL(`/updates/vrd/${page}`, updateHost).href
}
