const redirectStatuses = [301, 302, 303, 307, 308]

/**
 * Fails as `redirect: 'error'` does. With that option, Node's `fetch` loses the signal to the first garbage collection
 * after the headers, and an abort then leaves the body hanging and the connection open.
 */
export async function fetchWithoutRedirects(input: string | URL | Request, init: RequestInit): Promise<Response> {
  const response = await fetch(input, { ...init, redirect: 'manual' })
  if (!redirectStatuses.includes(response.status)) return response
  await response.body?.cancel()
  throw new TypeError('fetch failed', { cause: new Error('unexpected redirect') })
}
