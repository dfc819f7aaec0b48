/*
 * Turns an answer in the Chat Completions form into the Responses form, either event by event or
 * as one object. Both ways use a fresh translator for each answer, which gathers the pieces and
 * builds the closing response.
 */
import { fieldsOf, isRecord, parseJson } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { type EventLimit, readServerSentEvents } from '../server-sent-events.ts'
import { ChatCompletionsTranslator, type ResponsesEvent } from './chat-completions-translator.ts'
import type { ChatTranslation } from './chat-request.ts'
import { requireProtocol, unsupported } from './protocol-check.ts'

const eventLimit: EventLimit = {
  size: MiB,
  // Counts UTF-16 units, not bytes, so text outside ASCII may take more bytes than this limit
  // names.
  sizeOf: text => text.length,
  exceeded: () => unsupported('an event that is too large'),
}

export async function* translateChatStream(
  body: AsyncIterable<Uint8Array>,
  translation: ChatTranslation,
): AsyncGenerator<ResponsesEvent> {
  const translator = new ChatCompletionsTranslator(translation)
  yield translator.created()
  for await (const { data } of readServerSentEvents(body, eventLimit)) {
    // Ends the generator here, so nothing after the mark is translated. A stream that stops
    // without it reaches the throw below.
    if (data.trim() === '[DONE]') return yield* translator.complete().events
    yield* translator.consume(parseJson(data))
  }
  throw unsupported('a stream that ends before [DONE]')
}

/** For an answer that wasn't streamed. */
export function toResponsesObject(answer: unknown, translation: ChatTranslation): object {
  const { object, error, choices, usage } = fieldsOf(answer)
  requireProtocol(object === 'chat.completion' && Array.isArray(choices) && choices.length === 1, 'no single choice')
  const { message, finish_reason } = fieldsOf(choices[0])
  requireProtocol(isRecord(message), 'a choice without a message')
  const calls = message.tool_calls
  // The translator gathers calls by index, so each gets its place in the list. A value that is no
  // list goes on as it is, for the schema to judge.
  const tool_calls = Array.isArray(calls) ? calls.map((call, index) => ({ ...fieldsOf(call), index })) : calls
  const translator = new ChatCompletionsTranslator(translation)
  // The whole message is consumed as if it were a single delta. Its events are dropped, since only
  // the final response is wanted.
  translator.consume({ error, usage, choices: [{ delta: { ...message, tool_calls }, finish_reason }] })
  return translator.complete().response
}
