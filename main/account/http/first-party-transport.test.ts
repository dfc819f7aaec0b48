import { once } from 'node:events'
import type { RequestListener } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { selfSignedCertificate } from '../../../tests/support/samples/self-signed-certificate.ts'
import { FirstPartyTransport } from './first-party-transport.ts'
import { networkFingerprint } from './network-fingerprint.ts'
import { openFirstPartyTransport } from './open-first-party-transport.ts'

const certificate = selfSignedCertificate()

/** A TLS server behind a middle box that resets as many handshakes as it is told to. */
async function aTransport({ trusted = true } = {}) {
  const network = { now: 1_000_000, identity: 'home', resets: 0, connections: 0, onConnection: () => {} }
  // Every answer closes its connection, so that each request shows how a new one is made.
  const answer = vi.fn<RequestListener>((_, response) => response.setHeader('connection', 'close').end('{}'))
  const server = createHttpsServer(certificate, answer)
  const sockets: Socket[] = []
  const middleBox = createServer(socket => {
    sockets.push(socket)
    network.connections++
    network.onConnection()
    if (network.resets-- > 0) socket.once('data', () => socket.resetAndDestroy())
    else server.emit('connection', socket)
  })
  await once(middleBox.listen(0, '127.0.0.1'), 'listening')

  const origin = `https://127.0.0.1:${(middleBox.address() as AddressInfo).port}`
  const onAvailable = vi.fn()
  const transport = new FirstPartyTransport(origin, {
    clock: { now: () => network.now },
    networkIdentity: () => network.identity,
    ca: trusted ? certificate.cert : undefined,
    onAvailable,
  })
  onTestFinished(async () => {
    await transport.close()
    for (const socket of sockets) socket.destroy()
    middleBox.close()
  })
  const get = async (path = '/api/auth/me') => (await transport.fetch(origin + path)).text()
  const attempts = () => transport.diagnostics().connections.map(made => `${made.mode} ${made.code ?? made.protocol}`)
  return { transport, origin, network, answer, onAvailable, get, attempts }
}

test('a reset handshake is tried again as TLS 1.2, which then holds for five minutes and no longer', async () => {
  const { transport, network, get, attempts } = await aTransport()
  network.resets = 1
  await get()
  network.now += 299_999
  await get()
  expect(attempts()).toEqual(['default ECONNRESET', 'tls12 TLSv1.2', 'tls12 TLSv1.2'])
  expect(transport.diagnostics()).toMatchObject({ mode: 'tls12', generation: 1 })

  network.now += 1
  await get()
  expect(attempts()).toEqual(['default TLSv1.3'])
  expect(transport.diagnostics()).toMatchObject({ mode: 'default', generation: 2 })
})

test('a clock that is set back doesn’t keep it on TLS 1.2', async () => {
  const { network, get, attempts } = await aTransport()
  network.resets = 1
  await get()
  network.now -= 86_400_000
  await get()
  expect(attempts()).toEqual(['default TLSv1.3'])
})

test('a second reset fails the request, and only the last eight attempts are kept', async () => {
  const { transport, network, get, attempts } = await aTransport()
  network.resets = 10
  for (let request = 0; request < 5; request++) {
    await expect(get()).rejects.toMatchObject({ cause: { code: 'ECONNRESET' } })
  }
  expect(network.connections).toBe(10)
  expect(attempts().length).toBe(8)
  expect(transport.diagnostics().mode).toBe('default')
})

test('a certificate that isn’t trusted is no reason to fall back', async () => {
  const { get, attempts, answer } = await aTransport({ trusted: false })
  await expect(get()).rejects.toThrow('fetch failed')
  expect(attempts()).toEqual(['default DEPTH_ZERO_SELF_SIGNED_CERT'])
  expect(answer.mock.calls).toEqual([])
})

test('in another network the pool is new, and what was under way still ends', async () => {
  const { transport, network, answer, get } = await aTransport()
  const arrived = deferred<() => void>()
  answer.mockImplementationOnce((_, response) => arrived.resolve(() => response.end('late')))
  const slow = get()
  const finish = await arrived.promise
  network.identity = 'office'
  await get()
  finish()
  expect(await slow).toBe('late')
  expect(transport.diagnostics().generation).toBe(2)
})

test('a connection that comes about after a reset isn’t used', async () => {
  const { transport, network, get, attempts, answer } = await aTransport()
  network.onConnection = () => transport.reset()
  await expect(get()).rejects.toMatchObject({ cause: { code: 'ECONNRESET' } })
  expect(attempts()).toEqual([])
  expect(answer.mock.calls).toEqual([])
})

test('it goes nowhere but to its origin', async () => {
  const { transport, origin, network, answer, get } = await aTransport()
  for (const url of ['https://127.0.0.1:1/', origin.replace('https', 'http'), origin.replace('//', '//user@')]) {
    await expect(transport.fetch(url)).rejects.toThrow('First-party transport refused a different origin')
  }
  await expect(transport.fetch(origin, { signal: AbortSignal.abort('too late') })).rejects.toBe('too late')
  expect(network.connections).toBe(0)

  answer.mockImplementationOnce((_, response) => response.writeHead(302, { location: '/elsewhere' }).end())
  await expect(get()).rejects.toMatchObject({ cause: { message: 'unexpected redirect' } })
  expect(answer).toHaveBeenCalledOnce()
  await transport.close()
  await expect(get()).rejects.toThrow('First-party transport is closed')
})

test('it sends forms, and says when the service is there, but not for our own reports or a failure', async () => {
  const { transport, origin, answer, onAvailable, get } = await aTransport()
  await get('/api/v1/telemetry/events')
  answer.mockImplementationOnce((_, response) => response.writeHead(500).end())
  await get()
  expect(onAvailable).not.toHaveBeenCalled()

  const body = new FormData()
  body.append('file', new Blob(['ACGT']), 'a.fasta')
  answer.mockImplementationOnce((request, response) => request.pipe(response))
  expect(await (await transport.fetch(origin, { method: 'POST', body })).text()).toMatch(/filename="a.fasta".*ACGT/s)
  expect(onAvailable).toHaveBeenCalledOnce()
})

test('it is made only on Windows, for a plain HTTPS origin', async () => {
  const open = (platform: string, origin: string) => openFirstPartyTransport(platform, origin, { clock: Date })
  expect(await open('win32', 'https://services.example:8443')).toBeInstanceOf(FirstPartyTransport)
  expect(await open('darwin', 'https://a.example')).toBeUndefined()
  expect(await open('win32', 'http://a.example')).toBeUndefined()
  for (const origin of ['https://a.example/api', 'https://user@a.example']) {
    await expect(open('win32', origin)).rejects.toThrow('First-party transport requires a fixed HTTPS origin')
  }
})

test('the network’s identity depends on the outside addresses alone, in whatever order they are listed', () => {
  const at = (address: string, internal = false) =>
    ({ address, internal, family: 'IPv4', netmask: '', mac: '', cidr: null }) as const
  expect(networkFingerprint({ wifi: [at('10.0.0.2')], lo: [at('127.0.0.1', true)], eth: [at('10.0.1.2')] })).toBe(
    sha256Hex('eth:IPv4:10.0.1.2:|wifi:IPv4:10.0.0.2:'),
  )
})
