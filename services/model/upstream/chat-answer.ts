import * as v from 'valibot'
import { newId } from '../../store/tokens.ts'
import { AnswerWriter, type Usage, type WrittenCall } from '../answer-writer.ts'
import { ModelFailure } from '../failure.ts'
import type { ModelEvent } from '../model.ts'
import { type DeclaredTool, type ModelRequest, toolsOf } from '../model-request.ts'
import {
  addDetail,
  findReasoning,
  type ReasoningDetail,
  type ReasoningName,
  reasoningFields,
} from './chat-reasoning.ts'
import { chatNameOf } from './chat-request.ts'

const text = v.nullish(v.string(), '')
const count = v.nullish(v.number(), 0)

const callPiece = v.object({
  index: v.nullish(v.number()),
  id: text,
  function: v.nullish(v.object({ name: text, arguments: text }), {}),
})

const thinking = v.union([v.string(), v.array(v.object({ text }))])
const contentPart = v.object({ text, thinking: v.nullish(thinking, '') })

const delta = v.object({
  content: v.nullish(v.union([v.string(), v.array(contentPart)]), ''),
  refusal: text,
  ...reasoningFields,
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

/** Services have many words for an answer that was cut off, and only these for a whole one. */
const successes = ['stop', 'tool_calls']

interface GatheredCall {
  index?: number | null
  id: string
  name: string
  input: string
}

/** Turns the chunks of a Chat Completions stream from the service's `model` into the events of the Responses form. */
export async function* chatAnswer(
  chunks: AsyncIterable<unknown>,
  request: ModelRequest,
  model: string,
): AsyncIterable<ModelEvent> {
  const writer = new AnswerWriter(request.model)
  const calls: GatheredCall[] = []
  const details: ReasoningDetail[] = []
  const finishes = new Set<string>()
  let used = v.parse(usage, {})
  yield writer.begin()
  for await (const data of chunks) {
    const { choices, usage: counted } = v.parse(chunk, data)
    used = counted ?? used
    const [choice] = choices
    if (!choice) continue
    yield* writeTexts(writer, choice.delta, model)
    for (const piece of choice.delta.reasoning_details) addDetail(details, piece)
    for (const piece of choice.delta.tool_calls) gather(calls, piece)
    if (choice.finish_reason) finishes.add(choice.finish_reason)
  }
  if (finishes.size === 0) throw new ModelFailure('MODEL_STREAM_FAILED', 'The stream ended before the answer did')
  // A signature may come long after its text, as late as with the calls.
  if (details.length > 0) yield* writer.hiddenReasoning({ origin: { model, name: 'reasoning_details', details } })
  const reason = [...finishes].find(finish => !successes.includes(finish))
  // The arguments of a call that was cut short must not be run.
  if (!reason) for (const call of calls) yield* writer.call(callOf(call, toolsOf(request)))
  yield* writer.end(usageOf(used), reason === 'length' ? 'max_output_tokens' : reason)
}

function* writeTexts(writer: AnswerWriter, piece: v.InferOutput<typeof delta>, model: string): Iterable<ModelEvent> {
  for (const { name, text } of textsOf(piece)) {
    if (text && name) yield* writer.write('reasoning', text, { origin: { model, name } })
    else if (text) yield* writer.write('message', text)
  }
}

/** In their order. A text with a name is reasoning. */
function textsOf(piece: v.InferOutput<typeof delta>): { name?: ReasoningName; text: string }[] {
  const reasoning = findReasoning(piece)
  const parts = typeof piece.content === 'string' ? [{ text: piece.content, thinking: '' }] : piece.content
  const content = parts.flatMap(({ text, thinking }) => {
    const thought = typeof thinking === 'string' ? thinking : thinking.map(part => part.text).join('')
    return [{ name: 'thinking' as const, text: reasoning ? '' : thought }, { text }]
  })
  return [reasoning ?? { text: '' }, ...content, { text: piece.refusal }]
}

/**
 * A name with another id tells a new call: some services number all calls alike or none, some draw an id for every
 * piece, and some repeat the name in each.
 */
function gather(calls: GatheredCall[], { index, id, function: piece }: v.InferOutput<typeof callPiece>): void {
  const begun = calls.findLast(call => call.index === index && (!piece.name || !id || call.id === id))
  const call = begun ?? { index, id: '', name: '', input: '' }
  if (!begun) calls.push(call)
  call.id ||= id
  call.name ||= piece.name
  call.input += piece.arguments
}

/** An unknown name or broken arguments are passed on: the runtime tells the model, which can then mend them. */
function callOf({ id, name, input }: GatheredCall, tools: DeclaredTool[]): WrittenCall {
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
