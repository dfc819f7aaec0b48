/*
 * Starts a scripted model endpoint and puts a gateway in front of it, so that a test can drive the
 * gateway and then look at what reached the endpoint.
 */
import { type EndpointAnswer, startModelEndpoint } from '../../../tests/support/services/model-endpoint.ts'
import { aGatewayClient } from '../gateway.fixture.ts'
import { UpstreamModel } from './upstream-model.ts'
import { readUpstreamSettings } from './upstream-settings.ts'

export const upstreamKey = 'key-of-the-user'

export const settingsFor = (url: string) =>
  readUpstreamSettings({ VIRELO_MODEL_URL: url, VIRELO_MODEL_KEY: upstreamKey, VIRELO_MODEL_NAME: 'real-model' })

/**
 * The path picks the form: `/v1` is posted to as `/v1/chat/completions`, while `/responses` stays
 * as it is.
 */
export async function aGatewayBefore(path: string, ...answers: EndpointAnswer[]) {
  const { origin, received } = await startModelEndpoint(...answers)
  const settings = settingsFor(origin + path)
  return { received, ...(await aGatewayClient(settings && new UpstreamModel(settings))) }
}
