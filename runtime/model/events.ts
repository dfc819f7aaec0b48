/*
 * Turns the byte stream of a model's answer into checked events. Bytes become lines, lines become
 * the data of server-sent events, and each of these is parsed and matched against the schemas of
 * the events in use. Unknown events are skipped, while failures, damage and an early end are
 * thrown as ModelFailure. Output items pass through raw and are read in a second step, so that a
 * caller can keep the original item.
 */
import * as v from 'valibot'
import { isRecord, parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { LineSplitter } from '../wire/line-splitter.ts'
import { failureOfEvent, ModelFailure } from './failure.ts'

const eventLimitBytes = 16 * MiB
/** Far beyond the longest real answer: only a stream that never ends gets here. */
const streamLimitBytes = 256 * MiB

/**
 * A part holds either text or a refusal, and either may be null. A missing or null list is read as
 * an empty one.
 */
const texts = v.nullish(v.array(v.object({ text: v.nullish(v.string()), refusal: v.nullish(v.string()) })), [])
const call = { call_id: v.string(), name: v.string(), namespace: v.nullish(v.string()) }

const outputItemSchema = v.variant('type', [
  v.object({ type: v.literal('message'), content: texts }),
  v.object({ type: v.literal('reasoning'), summary: texts, content: texts }),
  v.object({ type: v.literal('function_call'), ...call, arguments: v.nullish(v.string(), '') }),
  v.object({ type: v.literal('custom_tool_call'), ...call, input: v.nullish(v.string(), '') }),
])
export type OutputItem = v.InferOutput<typeof outputItemSchema>

/**
 * A missing index counts as 0. One that is negative, fractional or above 1023 makes its event fail
 * the schema, and the event is skipped.
 */
const index = v.nullish(v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(1023)), 0)
const rawItem = v.record(v.string(), v.unknown())

/**
 * The deltas and items are strict, but the end of the answer is lenient: an odd output becomes an
 * empty list and an odd usage null, since a finished answer shouldn't be lost over its
 * bookkeeping.
 */
const eventSchema = v.variant('type', [
  v.object({ type: v.literal('response.output_text.delta'), delta: v.string() }),
  v.object({ type: v.literal('response.reasoning_summary_text.delta'), delta: v.string(), summary_index: index }),
  v.object({ type: v.literal('response.reasoning_text.delta'), delta: v.string(), content_index: index }),
  v.object({ type: v.literal('response.output_item.added'), item: rawItem }),
  v.object({ type: v.literal('response.output_item.done'), item: rawItem }),
  v.object({
    type: v.literal('response.completed'),
    response: v.fallback(
      v.object({
        output: v.fallback(v.array(rawItem), []),
        usage: v.fallback(v.nullish(v.object({ total_tokens: v.pipe(v.number(), v.safeInteger()) })), null),
      }),
      { output: [], usage: null },
    ),
  }),
])
export type ModelEvent = v.InferOutput<typeof eventSchema>

export const isCall = ({ type }: Record<string, unknown>): boolean =>
  type === 'function_call' || type === 'custom_tool_call'

/** Nothing for the kinds of output that we don't use. */
export function readOutputItem(item: Record<string, unknown>): OutputItem | undefined {
  const result = v.safeParse(outputItemSchema, item)
  if (result.success) return result.output
  // Dropping a call would let the turn end as if its work were done.
  if (isCall(item)) throw new ModelFailure('The model sent a malformed tool call', 'other')
  return undefined
}

export const textsOf = (parts: { text?: string | null; refusal?: string | null }[]): string[] =>
  parts.map(part => part.text ?? part.refusal ?? '')

/** The events that matter, up to `response.completed`. Every other end of the stream is thrown as a failure. */
export async function* readEvents(stream: AsyncIterable<Buffer>): AsyncGenerator<ModelEvent> {
  for await (const data of readEventData(stream)) {
    // Leaving the loop here leads to the failure below, because the marker came before
    // response.completed.
    if (data === '[DONE]') break
    const event = parseJson(data)
    if (!isRecord(event)) throw new ModelFailure('The model stream is damaged', 'responseStreamDisconnected')
    // These types aren't in the schema, so they have to be caught before it, or they would be
    // skipped like unknown events.
    if (['error', 'response.failed', 'response.incomplete'].includes(String(event.type))) throw failureOfEvent(event)
    const known = v.safeParse(eventSchema, event)
    if (known.success) yield known.output
    // Returning also closes the generators underneath, so nothing after the completed answer is
    // read.
    if (event.type === 'response.completed') return
  }
  throw new ModelFailure('The model stream ended before the answer was complete', 'responseStreamDisconnected')
}

/**
 * Collects the data lines of an event until a blank line ends it, and joins them with line breaks.
 * Other fields, such as event names, are passed over. Data that no blank line follows isn't
 * yielded.
 */
async function* readEventData(stream: AsyncIterable<Buffer>): AsyncGenerator<string> {
  const splitter = new LineSplitter(eventLimitBytes)
  let data: string[] = []
  let totalBytes = 0
  for await (const chunk of stream) {
    totalBytes += chunk.length
    for (const line of splitter.push(chunk)) {
      if ('tooLong' in line) throw new ModelFailure('An event of the model stream is too large', 'other')
      if (line.text.startsWith('data:')) data.push(line.text.slice('data:'.length).trim())
      // Goes on to the next line while the event is still open, and also at blank lines with no
      // data before them, which would otherwise yield empty events.
      if (line.text.trim() || data.length === 0) continue
      yield data.join('\n')
      data = []
    }
    // Counted over the whole stream, whereas the splitter's limit holds for one line. The check
    // follows the chunk's lines, so events already complete are still handed on.
    if (totalBytes > streamLimitBytes) throw new ModelFailure('The model stream is too long', 'other')
  }
}
