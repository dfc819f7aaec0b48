import type { ModelProtocol } from '../../../../common/agent/index.ts'
import type { HttpRequest } from '../http-bodies.ts'

interface ModelEndpoint {
  endpoint: string
  apiKey: string
  protocol: ModelProtocol
}

const paths: Record<ModelProtocol, string> = { responses: '/responses', 'chat-completions': '/chat/completions' }

/** No redirect is followed, so that neither key nor conversation goes anywhere but where the user has said. */
export function postToEndpoint(
  request: HttpRequest,
  { endpoint, apiKey, protocol }: ModelEndpoint,
  body: string | Buffer,
  signal: AbortSignal,
): Promise<Response> {
  const headers = { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) }
  const url = endpoint.replace(/\/$/, '') + paths[protocol]
  return request(url, { method: 'POST', headers, body, redirect: 'error', signal })
}
