import * as v from 'valibot'
import { newId } from '../../store/tokens.ts'
import { AnswerWriter, type Usage, type WrittenCall } from '../answer-writer.ts'
import { ModelFailure } from '../failure.ts'
import type { ModelEvent } from '../model.ts'
import { type DeclaredTool, type ModelRequest, toolsOf } from '../model-request.ts'
import { chatNameOf } from './chat-request.ts'

const text = v.nullish(v.string(), '')
const count = v.nullish(v.number(), 0)

const callPiece = v.object({
  index: v.nullish(v.number()),
  id: text,
  function: v.nullish(v.object({ name: text, arguments: text }), {}),
})

const delta = v.object({
  content: text,
  refusal: text,
  reasoning_content: text,
  tool_calls: v.nullish(v.array(callPiece), []),
})

const usage = v.object({
  prompt_tokens: count,
  completion_tokens: count,
  prompt_tokens_details: v.nullish(v.object({ cached_tokens: count }), {}),
  completion_tokens_details: v.nullish(v.object({ reasoning_tokens: count }), {}),
})

const chunk = v.object({
  choices: v.nullish(v.array(v.object({ delta: v.nullish(delta, {}), finish_reason: text })), []),
  usage: v.nullish(usage),
})

const incompleteReasons = new Map([
  ['length', 'max_output_tokens'],
  ['content_filter', 'content_filter'],
])

type GatheredCalls = Map<number | string, { id: string; name: string; input: string }>

/** Turns the chunks of a Chat Completions stream into the events of the Responses form. */
export async function* chatAnswer(chunks: AsyncIterable<unknown>, request: ModelRequest): AsyncIterable<ModelEvent> {
  const writer = new AnswerWriter(request.model)
  const calls: GatheredCalls = new Map()
  let finish = ''
  let used = v.parse(usage, {})
  yield writer.begin()
  for await (const data of chunks) {
    const { choices, usage: counted } = v.parse(chunk, data)
    used = counted ?? used
    const [choice] = choices
    if (!choice) continue
    const { reasoning_content, content, refusal, tool_calls } = choice.delta
    if (reasoning_content) yield* writer.write('reasoning', reasoning_content)
    if (content || refusal) yield* writer.write('message', content || refusal)
    for (const piece of tool_calls) gather(calls, piece)
    finish ||= choice.finish_reason
  }
  if (!finish) throw new ModelFailure('MODEL_STREAM_FAILED', 'The stream ended before the answer did')
  const reason = incompleteReasons.get(finish)
  // The arguments of a call that was cut short must not be run.
  if (!reason) for (const call of calls.values()) yield* writer.call(callOf(call, toolsOf(request)))
  yield* writer.end(usageOf(used), reason)
}

function gather(calls: GatheredCalls, piece: v.InferOutput<typeof callPiece>): void {
  // Some services send each call whole and give it no index.
  const key = piece.index ?? piece.id
  const { id = '', name = '', input = '' } = calls.get(key) ?? {}
  calls.set(key, { id: id || piece.id, name: name || piece.function.name, input: input + piece.function.arguments })
}

/** An unknown name or broken arguments are passed on: the runtime tells the model, which can then mend them. */
function callOf({ id, name, input }: { id: string; name: string; input: string }, tools: DeclaredTool[]): WrittenCall {
  const tool = tools.find(candidate => chatNameOf(candidate) === name)
  const isFreeform = tool?.type === 'custom'
  const named = { callId: id || newId('call'), name: tool?.name ?? name, namespace: tool?.namespace }
  return { ...named, isFreeform, input: isFreeform ? unwrapped(input) : input || '{}' }
}

function unwrapped(input: string): string {
  const wrapped = v.safeParse(v.pipe(v.string(), v.parseJson(), v.object({ input: v.string() })), input)
  return wrapped.success ? wrapped.output.input : input
}

function usageOf(used: v.InferOutput<typeof usage>): Usage {
  return {
    inputTokens: used.prompt_tokens,
    outputTokens: used.completion_tokens,
    cachedTokens: used.prompt_tokens_details.cached_tokens,
    reasoningTokens: used.completion_tokens_details.reasoning_tokens,
  }
}
