/*
 * Gathers the chunks of a Chat Completions answer and gives them out as Responses events. Each
 * chunk is checked against a strict schema, then its text is passed on at once as deltas, while
 * tool calls are held back until the end. The caller takes the opening event first, then consumes
 * chunks in order, and completes once after the last. Any form that the schemas or the later
 * checks don't expect throws instead of being guessed at.
 */
import * as v from 'valibot'
import { newId } from '../../../../lib/pure/clock.ts'
import { fieldsOf, isRecord, parseJson } from '../../../../lib/pure/records.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import type { ChatTranslation } from './chat-request.ts'
import { requireProtocol } from './protocol-check.ts'

export const answerLimitBytes = 8 * MiB

export type ResponsesEvent = { type: string } & Record<string, unknown>

/**
 * Null and missing both become an empty string, so pieces can be appended without a test.
 */
const piece = v.nullish(v.string(), '')
/**
 * Accepts only null or a missing value. Anything else fails the parse.
 */
const absent = v.nullish(v.never())

/** Some services send a list in which the model's thinking lies among the text. */
const contentSchema = v.union([
  v.string(),
  v.pipe(
    v.array(
      v.variant('type', [
        v.object({ type: v.literal('text'), text: v.string() }),
        v.pipe(
          v.object({ type: v.literal('thinking') }),
          v.transform(() => ({ text: '' })),
        ),
      ]),
    ),
    v.transform(parts => parts.map(({ text }) => text).join('')),
  ),
])

/**
 * The index tells which call a piece belongs to. Later pieces may leave out the id and name, which
 * then count as empty.
 */
const callPieceSchema = v.object({
  index: v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(127)),
  type: v.nullish(v.literal('function')),
  id: piece,
  function: v.nullish(v.object({ name: piece, arguments: piece }), {}),
})

/**
 * Fields that aren't named here are dropped without an error. The old function call and audio are
 * named so that an answer carrying them fails instead of losing a part unnoticed.
 */
const choiceSchema = v.object({
  index: v.optional(v.literal(0)),
  delta: v.object({
    content: v.nullish(contentSchema),
    refusal: piece,
    tool_calls: v.nullish(v.array(callPieceSchema), []),
    function_call: absent,
    audio: absent,
  }),
  finish_reason: v.nullish(v.picklist(['stop', 'tool_calls', 'length', 'content_filter'])),
})

/**
 * A chunk may have no choice at all, as one that carries only the usage does. A chunk that reports
 * an error fails here.
 */
const chunkSchema = v.object({
  error: absent,
  choices: v.pipe(v.array(choiceSchema), v.maxLength(1)),
  usage: v.optional(v.unknown()),
})

/**
 * The finish reasons that cut an answer short. The others, "stop" and "tool_calls", have no entry
 * and so count as completed.
 */
const incompleteReasons: Record<string, string> = { length: 'max_output_tokens', content_filter: 'content_filter' }

interface GatheredCall {
  id: string
  name: string
  arguments: string
}

/** Turns the chunks of one Chat Completions answer into the events of the Responses form. */
export class ChatCompletionsTranslator {
  private readonly id = `resp_${newId()}`
  private readonly messageId = `msg_${newId()}`
  /**
   * Reads the message's id, so it must be initialized after it. The text's place is fixed at 0
   * because the message is put first in the output.
   */
  private readonly textPlace = { item_id: this.messageId, output_index: 0, content_index: 0 }
  private readonly calls = new Map<number, GatheredCall>()
  private text = ''
  private finish: string | undefined
  private usage: unknown
  private bytes = 0

  constructor(private readonly translation: ChatTranslation) {}

  created(): ResponsesEvent {
    const response = { id: this.id, object: 'response', status: 'in_progress', output: [] }
    return { type: 'response.created', response }
  }

  /**
   * Takes chunks in the order they came and returns the events that can be sent at once. Call
   * pieces give none.
   */
  consume(chunk: unknown): ResponsesEvent[] {
    const parsed = v.safeParse(chunkSchema, chunk)
    // Names only the path of the first mismatch, such as "choices.0.finish_reason", and not the
    // value found there.
    requireProtocol(parsed.success, `an unknown form of ${parsed.issues && v.getDotPath(parsed.issues[0])}`)
    const [choice] = parsed.output.choices
    this.usage = parsed.output.usage ?? this.usage
    if (!choice) return []
    // Both are taken before this chunk is added, so text beside the finish reason itself passes.
    // If "好" comes with "stop", the count goes from 0 to 3 and no finish was set before. A later
    // "的" raises it from 3 to 6 and throws.
    const { finish, bytes } = this
    // A refusal is passed on as ordinary text when the content is null or missing.
    const events = this.addText(choice.delta.content ?? choice.delta.refusal)
    for (const callPiece of choice.delta.tool_calls) this.addCallPiece(callPiece)
    // Some services repeat an empty choice beside the usage.
    requireProtocol(!finish || this.bytes === bytes, 'more of the answer after the finish reason')
    // The first finish reason stays, even if a later empty choice names another.
    this.finish = finish ?? choice.finish_reason ?? undefined
    requireProtocol(this.bytes <= answerLimitBytes, 'an answer that is too long')
    return events
  }

  /** The closing events, and the whole answer that the last of them carries. */
  complete(): { events: ResponsesEvent[]; response: object } {
    requireProtocol(this.finish, 'no finish reason')
    // For "length" the reason is "max_output_tokens", the status "incomplete" and the last event
    // "response.incomplete".
    const reason = incompleteReasons[this.finish]
    const status = reason ? 'incomplete' : 'completed'
    const part = textPartOf(this.text)
    const output: object[] = []
    // The message must come first to match the output index 0 of its deltas. Without text, the
    // first call takes that place.
    if (this.text) output.push(this.message(status, [part]))
    // The arguments of a call that was cut short must not be run.
    if (!reason) output.push(...this.callItems())
    const response = {
      id: this.id,
      object: 'response',
      status,
      model: this.translation.body.model,
      output,
      ...(reason && { incomplete_details: { reason } }),
      ...(isRecord(this.usage) && { usage: usageOf(this.usage) }),
    }
    const textEvents = [
      { type: 'response.output_text.done', ...this.textPlace, text: this.text },
      { type: 'response.content_part.done', ...this.textPlace, part },
    ]
    // Calls are announced only here, already whole, with no earlier events for their start or
    // their arguments.
    const itemEvents = output.map((item, index) => ({ type: 'response.output_item.done', output_index: index, item }))
    const events = [...(this.text ? textEvents : []), ...itemEvents, { type: `response.${status}`, response }]
    return { events, response }
  }

  private addText(delta: string): ResponsesEvent[] {
    if (!delta) return []
    // The item and its content part must be opened before the first delta, and only once. Empty
    // deltas return earlier and so don't open them.
    const isFirst = !this.text
    this.text += this.counted(delta)
    const event = { type: 'response.output_text.delta', ...this.textPlace, delta }
    if (!isFirst) return [event]
    return [
      { type: 'response.output_item.added', output_index: 0, item: this.message('in_progress', []) },
      { type: 'response.content_part.added', ...this.textPlace, part: textPartOf('') },
      event,
    ]
  }

  /**
   * Appends each piece to what the same index has so far: '{"a"' and then ':1}' give '{"a":1}'.
   */
  private addCallPiece({ index, id, function: called }: v.InferOutput<typeof callPieceSchema>): void {
    const call = this.calls.get(index) ?? { id: '', name: '', arguments: '' }
    call.id += this.counted(id)
    call.name += this.counted(called.name)
    call.arguments += this.counted(called.arguments)
    this.calls.set(index, call)
  }

  /**
   * Everything kept of the answer passes through here, so the count serves both the size limit and
   * the test for additions after the finish.
   */
  private counted(text: string): string {
    this.bytes += Buffer.byteLength(text)
    return text
  }

  private message(status: string, content: object[]): object {
    return { id: this.messageId, type: 'message', role: 'assistant', status, content }
  }

  private callItems(): object[] {
    // The map keeps the order of arrival, which may differ from the order of the indexes.
    const calls = [...this.calls].sort(([a], [b]) => a - b).map(([, call]) => call)
    // Fails both ways: calls under another finish reason, and "tool_calls" without a call.
    requireProtocol(calls.length > 0 === (this.finish === 'tool_calls'), "calls that don't fit the finish reason")
    const ids = new Set(calls.map(({ id }) => id))
    // Results are matched to calls by id, so a shared or empty id would make them ambiguous.
    requireProtocol(ids.size === calls.length && !ids.has(''), 'a call without an id of its own')
    return calls.map(call => this.callItem(call))
  }

  private callItem(call: GatheredCall): object {
    const tool = this.translation.tools.findDeclared(call.name)
    requireProtocol(tool, 'a call of an undeclared function')
    // Parsed only to check it and to unwrap custom input. A function call keeps its argument text
    // exactly as it was sent.
    const input = parseJson(call.arguments)
    requireProtocol(isRecord(input) && (!tool.custom || typeof input.input === 'string'), 'malformed arguments')
    const { name, namespace, custom } = tool
    const item = { id: `fc_${newId()}`, call_id: call.id, name, namespace, status: 'completed' }
    // Takes the free text out of the one-field object in which custom tools are declared.
    if (custom) return { ...item, type: 'custom_tool_call', input: input.input }
    return { ...item, type: 'function_call', arguments: call.arguments }
  }
}

const textPartOf = (text: string) => ({ type: 'output_text', text, annotations: [] })

/**
 * Counts that the service leaves out become 0.
 */
function usageOf(usage: Record<string, unknown>): object {
  return {
    input_tokens: usage.prompt_tokens ?? 0,
    output_tokens: usage.completion_tokens ?? 0,
    total_tokens: usage.total_tokens ?? 0,
    input_tokens_details: { cached_tokens: fieldsOf(usage.prompt_tokens_details).cached_tokens ?? 0 },
    output_tokens_details: { reasoning_tokens: fieldsOf(usage.completion_tokens_details).reasoning_tokens ?? 0 },
  }
}
