/*
 * Starts the services for a test and offers the calls of a client that asks for resumable streams.
 * Requests go out under one account's token unless a test passes another, and a stream that comes
 * back is read into its events, their numbers and the joined text.
 */
import { startServices } from '../../tests/support/services.ts'
import type { Model } from './model.ts'

const base = '/api/model/v1'
export const responses = `POST ${base}/responses`
/**
 * Expects one character, which gives 64 after the prefix; two characters would give 128.
 */
const recoveryKey = (digit: string) => `recovery:${digit.repeat(64)}`

export const message = (role: string, text: string) => ({
  type: 'message',
  role,
  content: [{ type: 'input_text', text }],
})

/** The gateway as the application's proxy calls it. */
export async function aGatewayClient(model?: Model) {
  const services = await startServices({ model })
  const ownToken = services.tokenFor()
  const headersFor = (key: string) => ({
    accept: 'text/event-stream',
    'x-vrd-stream-recovery': 'v1',
    'x-vrd-gateway-error-contract': '2',
    'idempotency-key': recoveryKey(key),
  })
  return {
    services,
    // The changes come last and so replace members of the default body. The key is `a` unless
    // given, so a second plain `ask` repeats the key of the first.
    ask(changes: object = {}, { key = 'a', signal }: { key?: string; signal?: AbortSignal } = {}) {
      const body = { model: 'vrd-default', input: [message('user', '你好')], stream: true, ...changes }
      return services.request(responses, { token: ownToken, body, headers: headersFor(key), signal })
    },
    resume: (id: string, after: number, token = ownToken) =>
      services.request(`GET ${base}/requests/${id}/events?after=${after}`, { token, headers: headersFor('a') }),
    lookUp: (key: string, token = ownToken) =>
      services.request(`GET ${base}/requests/lookup?idempotency_key=${recoveryKey(key)}`, { token }),
    cancel: (id: string, token = ownToken) => services.request(`POST ${base}/requests/${id}/cancel`, { token }),
  }
}

export const idOf = (response: Response) => response.headers.get('x-virelo-request-id') ?? ''

/** All that a stream brings until it ends or breaks. */
export async function readStream(sent: Response | Promise<Response>) {
  const response = await sent
  const chunks: Uint8Array[] = []
  let isBroken = false
  try {
    for await (const chunk of response.body ?? []) chunks.push(chunk)
  } catch {
    // A break while reading is a result here, and the chunks received before it are kept. A
    // request that fails before its response still rejects.
    isBroken = true
  }
  // The chunks are joined before decoding, so a character split between two of them stays whole.
  // An event cut off before its closing blank line doesn't match and is left out.
  const found = [
    ...Buffer.concat(chunks)
      .toString()
      .matchAll(/id: (\d+)\ndata: ([^\n]*)\n\n/g),
  ]
  const events = found.map(([, , data = '']) => JSON.parse(data))
  const text = events.map(({ type, delta }) => (type === 'response.output_text.delta' ? delta : '')).join('')
  return {
    id: idOf(response),
    numbers: found.map(([, number]) => Number(number)),
    events,
    text,
    last: events.at(-1),
    isBroken,
  }
}
