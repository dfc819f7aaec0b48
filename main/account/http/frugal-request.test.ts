import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { frugalRequest } from './frugal-request.ts'
import { ServiceAnswer } from './service-answer.ts'

async function aService(answer: RequestListener) {
  const service = createServer(answer)
  let connections = 0
  service.on('connection', () => connections++)
  await once(service.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    service.closeAllConnections()
    service.close()
  })
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}/claim`
  const post = (init: RequestInit = {}) => frugalRequest(url, { method: 'POST', body: '{"命令":1}', ...init })
  return { post, connections: () => connections }
}

test('it sends a body with its headers, again and again over one connection', async () => {
  const { post, connections } = await aService((request, response) => {
    response.writeHead(409, { 'x-token': request.headers.authorization })
    request.pipe(response)
  })
  for (let round = 0; round < 3; round++) {
    const answer = await post({ headers: new Headers({ Authorization: 'Bearer t' }) })
    const body = await new ServiceAnswer(answer, () => {}).findJson(100)
    expect(answer.status).toBe(409)
    expect(answer.headers.get('X-Token')).toBe('Bearer t')
    expect(body).toEqual({ 命令: 1 })
  }
  expect(connections()).toBe(1)
})

test('an answer may be empty', async () => {
  const { post } = await aService((_, response) => response.writeHead(204).end())
  expect(await post()).toMatchObject({ status: 204, body: null })
})

test.each(['before the answer', 'within the answer'])('given up %s, or cut off there, it fails', async moment => {
  const giveUp = new AbortController()
  let cut = false
  const { post } = await aService((_, response) => {
    if (moment === 'within the answer') response.write('{')
    setTimeout(() => (cut ? response.destroy() : giveUp.abort()), 20)
  })
  await expect(post({ signal: giveUp.signal })).rejects.toThrow()
  cut = true
  await expect(post()).rejects.toMatchObject({ code: 'ECONNRESET' })
})
