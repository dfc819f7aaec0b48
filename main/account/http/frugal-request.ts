import * as http from 'node:http'
import * as https from 'node:https'
import { readBounded } from '../../../lib/files/read-bounded.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { isSuccessStatus, type ServiceResponse } from './service-answer.ts'

const answerLimitBytes = 16 * MiB

/**
 * For short JSON that is sent every few seconds all day, where `fetch` costs the idle application twice as much of the
 * processor. It asks for no compression, follows no redirect, and is done when the whole answer is here.
 */
export async function frugalRequest(url: string, init: RequestInit): Promise<ServiceResponse> {
  const answer = await send(url, init)
  const bytes = await readBounded(answer, answerLimitBytes)
  const { statusCode: status = 0, headers } = answer
  return {
    status,
    ok: isSuccessStatus(status),
    headers: { get: name => headers[name.toLowerCase()]?.toString() ?? null },
    body: bytes.length > 0 ? inOnePiece(bytes) : null,
    bodyUsed: false,
  }
}

async function* inOnePiece(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  yield bytes
}

function send(url: string, { method, headers, body, signal }: RequestInit): Promise<http.IncomingMessage> {
  const { request } = url.startsWith('https:') ? https : http
  return new Promise((resolve, reject) => {
    const options = { method, headers: Object.fromEntries(new Headers(headers)), signal: signal ?? undefined }
    // The listener stays: a connection that breaks later is told to the request as well as to the answer's reader.
    request(url, options, resolve).on('error', reject).end(body)
  })
}
