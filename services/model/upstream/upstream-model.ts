import * as v from 'valibot'
import { type FailureCode, ModelFailure } from '../failure.ts'
import type { Model, ModelEvent } from '../model.ts'
import { defaultModelId, type ModelEntry } from '../model-entry.ts'
import type { ModelRequest } from '../model-request.ts'
import { chatAnswer } from './chat-answer.ts'
import { chatRequestOf } from './chat-request.ts'
import { readEventData } from './event-data.ts'
import type { UpstreamSettings } from './upstream-settings.ts'

/** We can't ask a service what its model takes, so the directory promises what nearly all of them do. */
const cautiousAbilities = {
  max_input_tokens: 128_000,
  input_modalities: ['text'],
  apply_patch_tool_type: null,
  supports_search_tool: false,
} satisfies Partial<ModelEntry>

const longestReason = 500
const refusalLimitBytes = 4096

/** Few services have a code for a full context; the others only say so. */
const fullContext =
  /context(?:'s)?[ _-](?:length|window|size|limit)|prompt is too long|maximum prompt length|input token count.*exceeds/i

const responsesEvent = v.looseObject({ type: v.string() })
const errorInStream = v.union([
  v.object({ error: v.nonNullish(v.unknown()) }),
  v.object({ type: v.picklist(['error', 'response.failed']) }),
])

/** Passes requests on to a real model service. Whatever goes wrong there ends the stream; it is never our status. */
export class UpstreamModel implements Model {
  readonly description: string
  readonly entries: ModelEntry[]
  readonly capabilities = {
    memories: {
      protocol_version: 1,
      version: 2,
      extract_model: defaultModelId,
      consolidation_model: defaultModelId,
      consolidation_effort: 'low',
    },
  }
  /** Its owner pays for it already. */
  readonly isMetered = false

  constructor(private readonly settings: UpstreamSettings) {
    const { name, url } = settings
    this.description = `${name} at ${url.host}`
    this.entries = [{ id: defaultModelId, display_name: name, description: url.host, ...cautiousAbilities }]
  }

  async *answer(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent> {
    const { form, name } = this.settings
    const body = form === 'responses' ? responsesRequestOf(request, name) : chatRequestOf(request, name)
    const data = this.withoutErrors(readEventData(await this.post(body, signal)))
    try {
      if (form === 'chat-completions') yield* chatAnswer(data, request, name)
      else for await (const event of data) yield v.parse(responsesEvent, event)
    } catch (error) {
      throw error instanceof ModelFailure ? error : this.failure('MODEL_STREAM_FAILED', `broke off: ${causeOf(error)}`)
    }
  }

  private async post(body: object, signal: AbortSignal): Promise<AsyncIterable<Uint8Array>> {
    const { url, key } = this.settings
    const headers = {
      'content-type': 'application/json',
      accept: 'text/event-stream',
      ...(key && { authorization: `Bearer ${key}` }),
    }
    // With `redirect: 'error'`, Node's `fetch` loses the signal to a garbage collection, and a cancel would end nothing.
    const sent = fetch(url, { method: 'POST', headers, body: JSON.stringify(body), redirect: 'manual', signal })
    const response = await sent.catch(error => {
      throw this.failure('MODEL_FAILED', `can't be reached: ${causeOf(error)}`)
    })
    if (response.ok && response.body && response.headers.get('content-type')?.includes('text/event-stream')) {
      return response.body
    }
    const what = response.ok ? 'answered without an event stream' : `answered ${response.status}`
    const said = await startOf(response)
    throw this.failure(codeOf(said, response.status), `${what}: ${said}`)
  }

  private async *withoutErrors(events: AsyncIterable<unknown>): AsyncIterable<unknown> {
    for await (const event of events) {
      if (v.is(errorInStream, event)) {
        const said = JSON.stringify(errorOf(event))
        throw this.failure(codeOf(said), `reported ${said}`)
      }
      yield event
    }
  }

  private failure(code: FailureCode, what: string): ModelFailure {
    const { key } = this.settings
    // A service that refuses a key may quote it.
    const told = key ? what.replaceAll(key, '…') : what
    return new ModelFailure(code, `The model service ${told.slice(0, longestReason)}`)
  }
}

/** Our effort words are not the service's, and a model that doesn't reason refuses the whole request over them. */
function responsesRequestOf({ reasoning: _effort, include: _include, ...request }: ModelRequest, model: string) {
  // A mere summary is of no use to the model, and without its id a service refuses it.
  const input = request.input.filter(item => item.type !== 'reasoning' || item.content?.length)
  return { ...request, model, input }
}

function codeOf(said: string, status = 200): FailureCode {
  if (status === 429) return 'MODEL_UPSTREAM_RATE_LIMITED'
  if (fullContext.test(said)) return 'MODEL_CONTEXT_EXCEEDED'
  return status >= 400 && status < 500 ? 'MODEL_UPSTREAM_REJECTED' : 'MODEL_FAILED'
}

function errorOf(event: object): unknown {
  if (v.is(v.object({ response: v.object({ error: v.unknown() }) }), event)) return event.response.error
  return 'error' in event && event.error ? event.error : event
}

function causeOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  return error.cause ? causeOf(error.cause) : error.message || error.name
}

/** Its start says enough about a refusal. */
async function startOf({ body }: Response): Promise<string> {
  let start = Buffer.alloc(0)
  try {
    for await (const chunk of body ?? []) {
      start = Buffer.concat([start, chunk])
      if (start.length >= refusalLimitBytes) break
    }
  } catch {
    // The status alone still says what happened.
  }
  return start.subarray(0, refusalLimitBytes).toString()
}
