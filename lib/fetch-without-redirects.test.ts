/*
 * Checks against a local endpoint that `fetchWithoutRedirects` rejects a redirect and that its
 * abort signal still reaches a body being read.
 */
import { expect, test } from 'vitest'
import { collectGarbage } from '../tests/support/machine/collect-garbage.ts'
import { refusing, startModelEndpoint } from '../tests/support/services/model-endpoint.ts'
import { fetchWithoutRedirects } from './fetch-without-redirects.ts'

/**
 * A 307 keeps method and body, so a client that followed it would send this POST again.
 */
const post = { method: 'POST', body: '{}' }

test('a redirect is a failure, and is not followed', async () => {
  const { origin, received } = await startModelEndpoint(refusing(307))
  await expect(fetchWithoutRedirects(origin, post)).rejects.toThrow(TypeError)
  expect(received).toHaveLength(1)
})

test('an abort ends a silent body, also after a garbage collection', async () => {
  const { origin } = await startModelEndpoint(response => response.flushHeaders())
  const controller = new AbortController()
  const text = (await fetchWithoutRedirects(origin, { ...post, signal: controller.signal })).text()
  // No variable holds the response by now, so a weakly held tie between signal and body could be
  // lost here, and the read would never end.
  await collectGarbage()
  controller.abort()
  await expect(text).rejects.toThrow('aborted')
})
