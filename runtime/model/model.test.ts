import { randomBytes } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { MiB } from '../../lib/pure/sizes.ts'
import {
  aSession,
  call,
  event,
  hang,
  picturesOf,
  refuse,
  type Step,
  textDelta,
  textsOf,
} from '../../tests/support/runtime/index.ts'
import { readEvents } from './events.ts'
import { bytesOfDataUrl } from './pictures.ts'

/**
 * One body serves two cases: nested under `response.error` in a `response.failed` event, and
 * spread over the top level of an `error` event. Both must give the same result.
 */
const gatewayError = {
  contract_version: 2,
  code: 'MODEL_UPSTREAM_REJECTED',
  request_id: 'request-0001',
  http_request_id: 'http-0001',
  reason_code: 'UPSTREAM_400',
  stage: 'provider',
  retry_action: 'new_turn',
  charge_state: 'not_charged',
}
const gatewayRequestFailed = {
  code: 'MODEL_UPSTREAM_REJECTED',
  requestId: 'request-0001',
  httpRequestId: 'http-0001',
  reasonCode: 'UPSTREAM_400',
  stage: 'provider',
  retryAction: 'new_turn',
  chargeState: 'not_charged',
}
/**
 * Status 429 alone means `rateLimitExceeded`. The code under `detail` turns it into
 * `usageLimitExceeded`, and the whole body has to reach the client as JSON text.
 */
const quota = { detail: { code: 'QUOTA_5H_EXCEEDED', reset_at: 1_800_000_000 } }

/**
 * The character 基 takes three bytes in UTF-8 and the line ends with it, so dropping the last byte
 * leaves two of the three.
 */
const cutInsideCharacter: Step = ({ response }) => {
  const line = Buffer.from('data: {"type":"response.output_text.delta","delta":"基')
  // Destroying the response only in the callback of `write` lets the bytes be handed over before
  // the connection breaks.
  return new Promise(resolve => response.write(line.subarray(0, -1), () => resolve(response.destroy())))
}

test('every way in which the model fails ends the turn under the name the client knows, without a retry', async () => {
  const { client, thread, model } = await aSession()
  // Each pair holds what the model answers and the part of the error that must come out.
  // `toMatchObject` ignores fields that a case doesn't name.
  const cases: [Step | Step[], object][] = [
    [refuse(400, { error: { code: 'context_length_exceeded' } }), { divurErrorInfo: 'contextWindowExceeded' }],
    [refuse(401, { error: { message: '鉴权失败' } }), { divurErrorInfo: 'unauthorized', message: '鉴权失败' }],
    [refuse(429, {}), { divurErrorInfo: 'rateLimitExceeded' }],
    [refuse(429, quota), { divurErrorInfo: 'usageLimitExceeded', additionalDetails: JSON.stringify(quota) }],
    [refuse(503, {}), { divurErrorInfo: 'serverOverloaded' }],
    [
      event({ type: 'response.failed', response: { error: gatewayError } }),
      { divurErrorInfo: { gatewayRequestFailed } },
    ],
    [event({ type: 'error', ...gatewayError }), { divurErrorInfo: { gatewayRequestFailed } }],
    [
      event({ type: 'response.incomplete', response: { incomplete_details: { reason: 'max_output_tokens' } } }),
      { message: expect.stringContaining('max_output_tokens') },
    ],
    [event({ type: 'response.output_item.done', item: { type: 'function_call' } }), { divurErrorInfo: 'other' }],
    [
      [call('update_plan', { plan: [] }), ({ response }) => response.end()],
      { divurErrorInfo: 'responseStreamDisconnected' },
    ],
    [[textDelta('这个'), cutInsideCharacter], { divurErrorInfo: 'responseStreamDisconnected' }],
  ]
  // All cases run one after another in the same thread, so later checks can compare the whole list
  // of turns with the list of cases.
  for (const [answer, error] of cases) {
    model.script(answer)
    expect(await thread.run('Hello')).toMatchObject({ status: 'failed', error })
    expect(await client.next('error')).toMatchObject({ error, willRetry: false })
  }

  // One request for each case shows that nothing was sent twice, which `willRetry: false` alone
  // would not prove.
  expect(model.requests).toHaveLength(cases.length)
  // The `update_plan` call arrived whole, but its stream ended without a completing event, so the
  // tool must not have run.
  expect(client.all('turn/plan/updated')).toEqual([])
  // Only the last case sent text. It stays as a failed message, without a trace of the half
  // character.
  expect(await thread.items('agentMessage')).toMatchObject([{ status: 'failed', text: '这个' }])
  expect((await thread.turns()).map(turn => turn.error)).toMatchObject(cases.map(([, error]) => error))
  // This has to come after the cases, since from here on no request gets an answer.
  model.close()
  expect(await thread.run('Hello')).toMatchObject({ error: { divurErrorInfo: 'httpConnectionFailed' } })
})

test('a stream that stays silent beyond the configured time counts as broken', async () => {
  const { thread, model } = await aSession({ lines: ['model_providers.vrd.stream_idle_timeout_ms=1500'] })
  // Text comes first, so the silence falls within a stream that has already begun.
  model.script([textDelta('Half'), hang])
  expect(await thread.run('Hello')).toMatchObject({
    status: 'failed',
    error: { message: expect.stringMatching(/timeout/i) },
  })
})

test('events are read whatever the chunks, the line ends and the lines between them', async () => {
  // The second event spreads its JSON over two `data` lines, one without a blank after the colon,
  // and both have to be joined before parsing.
  const text = [
    ': keep-alive\r\n\r\n',
    'id: 1\r\nevent: x\r\ndata: {"type":"response.output_text.delta",\r\ndata:"delta":"基因🧬"}\r\n\r\n',
    'data: {"type":"response.something_new"}\n\n',
    'data: {"type":"response.completed"}\n\n',
  ].join('')
  // One byte per chunk splits 基 into three chunks, 🧬 into four, and each CR from its LF.
  const events = await Readable.from(
    readEvents(Readable.from([...Buffer.from(text)].map(byte => Buffer.of(byte)))),
  ).toArray()
  // The array must match in length too, so the keep-alive comment and the unknown event type yield
  // nothing.
  expect(events).toMatchObject([{ delta: '基因🧬' }, { type: 'response.completed' }])
})

test('an answer that stands only in the last event is taken from there', async () => {
  const { thread, model } = await aSession()
  // No delta precedes this output, and its content is a refusal, which must still become the text
  // of the message.
  const output = [{ type: 'message', content: [{ type: 'refusal', refusal: 'I cannot.' }] }]
  model.script(event({ type: 'response.completed', response: { output } }))
  await thread.run('Hello')
  expect(await thread.items('agentMessage')).toMatchObject([{ text: 'I cannot.', phase: 'final_answer' }])
})

test('half a character in a text never reaches the model service', async () => {
  const { thread, model } = await aSession()
  await thread.run('A cut \ud83e')
  expect(textsOf(model.lastRequest, 'user')).toContain('A cut \ufffd')
})

const localImage = (path: string) => ({ type: 'localImage', path }) as const

test('a picture is scaled, outlives its file, and is left out for a model that takes none', async () => {
  const { thread, model, folder, startRuntime } = await aSession()
  const gel = join(folder, 'gel.tiff')
  const lost = join(folder, 'lost.png')
  // The longest side is halved from 4096 to 2048, so the height goes from 1024 to 512. A TIFF
  // isn't a JPEG and therefore comes out as PNG.
  await sharp({ create: { width: 4096, height: 1024, channels: 3, background: 'grey' } }).toFile(gel)
  await thread.run('', { input: [localImage(gel), localImage(lost)] })
  // With the original gone, the next request can take the picture only from the kept copy.
  await rm(gel)
  await thread.run('And the third lane?')

  // `lost.png` was never written, so it must appear as a remark in the text and not as a second
  // picture.
  const [url = '', ...others] = picturesOf(model.lastRequest)
  expect(others).toEqual([])
  expect(url).toMatch(/^data:image\/png;base64,/)
  expect(await sharp(bytesOfDataUrl(url)).metadata()).toMatchObject({ width: 2048, height: 512 })
  expect(textsOf(model.lastRequest, 'user')[0]).toContain('could not be read')

  const textOnly = await startRuntime({ catalogEntry: { input_modalities: ['text'] } })
  // The resumed conversation still holds the picture; the model's modalities alone keep it out.
  await (await thread.resumeIn(textOnly)).run('And the fourth?')
  expect(picturesOf(model.lastRequest)).toEqual([])
})

test('the oldest pictures leave a request that would grow too large', async () => {
  const { thread, model, folder } = await aSession()
  // Different widths tell afterwards which pictures were sent.
  const widths = [1601, 1602, 1603, 1604]
  for (const width of widths) {
    const raw = { width, height: 1600, channels: 3 } as const
    // Noise hardly compresses, so each picture stays near 7.7 MB, or 10.3 MB as base64. Three make
    // about 30.8 million bytes, below the 31,457,280 that `picturesThatFit` allows, and a fourth
    // would exceed it.
    await sharp(randomBytes(width * 1600 * 3), { raw })
      .png({ compressionLevel: 0 })
      .toFile(join(folder, `${width}.png`))
  }
  await thread.run('', { input: widths.map(width => localImage(join(folder, `${width}.png`))) })

  const sent = await Promise.all(picturesOf(model.lastRequest).map(url => sharp(bytesOfDataUrl(url)).metadata()))
  // The choice goes from the newest picture backwards, yet those that remain stand in the order of
  // the conversation.
  expect(sent.map(({ width }) => width)).toEqual(widths.slice(1))
  expect(model.lastRequest.bytes).toBeLessThan(32 * MiB)
})
