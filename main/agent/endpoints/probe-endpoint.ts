/*
 * Tests a model profile by sending its endpoint one small real request and judging the reply. The
 * protocol selects both the body and the test of the reply's shape. Failures are sorted into no
 * connection, a refusing status and an unfit format, each with its own advice. What the model
 * actually says is not compared with the prompt.
 */
import type { ModelProtocol } from '../../../common/agent/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { postToEndpoint } from '../model-proxy/direct/model-endpoint.ts'
import { discardBody, type HttpRequest, readResponseBody } from '../model-proxy/http-bodies.ts'
import type { EnterpriseModelProfile } from './profile-rules.ts'

interface Probe {
  body: object
  isWellFormed(reply: Record<string, unknown>): boolean
}

const timeoutMs = 20_000
const limitBytes = 65_536
const prompt = 'Reply with OK.'

const probes: Record<ModelProtocol, Probe> = {
  responses: {
    body: { input: prompt, max_output_tokens: 32, stream: false, store: false },
    // An incomplete reply passes too: the cap of 32 tokens may cut an answer short, yet the
    // endpoint has shown that it speaks the protocol.
    isWellFormed: ({ object, output, status }) =>
      object === 'response' && Array.isArray(output) && (status === 'completed' || status === 'incomplete'),
  },
  'chat-completions': {
    body: { messages: [{ role: 'user', content: prompt }], max_completion_tokens: 32, stream: false },
    isWellFormed: ({ object, choices }) =>
      object === 'chat.completion' && Array.isArray(choices) && choices.some(hasAssistantText),
  },
}

/** Asks the model for one word, and fails with what the user should look at. */
export async function probeEndpoint(request: HttpRequest, profile: EnterpriseModelProfile): Promise<void> {
  const probe = probes[profile.protocol]
  const body = JSON.stringify({ model: profile.model, ...probe.body })
  // The catch also covers the time limit, so an endpoint silent for 20 seconds counts as
  // unreachable.
  const response = await postToEndpoint(request, profile, body, AbortSignal.timeout(timeoutMs)).catch(() => {
    throw new DesktopError('MODEL_CONNECTION_FAILED', '暂时无法连接模型，请检查端点和网络后重试。')
  })
  if (!response.ok) {
    await discardBody(response)
    throw new DesktopError('MODEL_CONNECTION_FAILED', adviceFor(response.status))
  }
  // A failed read becomes empty text, so it meets the same format check as a reply that did
  // arrive.
  const text = await readResponseBody(response, limitBytes).then(String, () => '')
  const reply = fieldsOf(parseJson(text))
  // A reply can have a successful status and still report an error in its body, so `error` is
  // looked at first.
  if (reply.error || !probe.isWellFormed(reply)) {
    throw new DesktopError('MODEL_PROTOCOL_UNSUPPORTED', '连接已建立，但返回格式不兼容。请核对接口类型与模型服务。')
  }
}

function adviceFor(status: number): string {
  if (status === 401 || status === 403) return '模型鉴权失败，请检查 API Key。'
  if (status === 404) return '未找到模型接口，请检查 API 基址、接口类型和模型 ID。'
  return '模型暂时无法响应，请检查配置或稍后重试。'
}

/**
 * Only the type of the content matters, so an empty answer passes as well.
 */
function hasAssistantText(choice: unknown): boolean {
  const { role, content } = fieldsOf(fieldsOf(choice).message)
  return role === 'assistant' && typeof content === 'string'
}
