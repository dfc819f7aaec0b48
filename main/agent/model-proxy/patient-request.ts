import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import type { HttpRequest } from './http-bodies.ts'

let dispatcher: Promise<unknown> | undefined

/** The platform's `fetch` gives up after five minutes of silence, and a model may think for longer. */
export const patientRequest: HttpRequest = async (url, init) => {
  dispatcher ??= import('undici').then(({ Agent }) => new Agent({ headersTimeout: 0, bodyTimeout: 0 }))
  return fetchWithoutRedirects(url, { ...init, dispatcher: await dispatcher } as RequestInit)
}
