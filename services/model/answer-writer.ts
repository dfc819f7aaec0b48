/*
 * Builds the event sequence of one streamed answer, from its opening event to its closing one. At
 * most one text item is open at a time: a delta of the same kind extends it, and anything else
 * closes it first. Finished items go into one shared list, whose length is also the output index
 * of the item in progress. The caller takes `begin` first and `end` last, and has to run each
 * generator to its end, because the state changes only as events are drawn.
 */
import { newId } from '../store/tokens.ts'
import type { ModelEvent } from './model.ts'

export interface Usage {
  inputTokens: number
  outputTokens: number
  cachedTokens?: number
  reasoningTokens?: number
}

export interface WrittenCall {
  callId: string
  name: string
  namespace?: string
  /** Whether `input` is free text rather than JSON. */
  isFreeform: boolean
  input: string
}

type Events = Generator<ModelEvent>
type Item = { id: string; type: string } & Record<string, unknown>

/** How the two kinds of running text appear in a stream. */
const textForms = {
  message: {
    idKind: 'msg',
    partEvent: 'response.content_part',
    textEvent: 'response.output_text',
    place: { content_index: 0 },
    part: (text: string) => ({ type: 'output_text', text, annotations: [] }),
    members: (parts: object[]) => ({ role: 'assistant', content: parts }),
  },
  reasoning: {
    idKind: 'rs',
    partEvent: 'response.reasoning_summary_part',
    textEvent: 'response.reasoning_summary_text',
    place: { summary_index: 0 },
    part: (text: string) => ({ type: 'summary_text', text }),
    members: (parts: object[]) => ({ summary: parts }),
  },
}

type TextKind = keyof typeof textForms

/** Turns pieces of text and tool calls into the events of one answer in the Responses form. */
export class AnswerWriter {
  private readonly id = newId('resp')
  private readonly output: Item[] = []
  /**
   * The text item that still receives deltas. It isn't in `output` until `endText` finishes it.
   */
  private open?: { kind: TextKind; id: string; text: string; extras?: object }

  constructor(private readonly model: string) {}

  begin(): ModelEvent {
    return { type: 'response.created', response: this.response('in_progress') }
  }

  /** Continues the open text of this kind, or begins one, whose finished item will also have the `extras`. */
  *write(kind: TextKind, delta: string, extras?: object): Events {
    // A reasoning delta after a message finds the wrong kind open, so `beginText` closes the
    // message and starts a new item. While an item of the same kind is open, the `extras` of later
    // calls are ignored.
    const open = this.open?.kind === kind ? this.open : yield* this.beginText(kind, extras)
    open.text += delta
    yield { type: `${textForms[kind].textEvent}.delta`, ...this.placeOf(open), delta }
  }

  private *endText(): Events {
    const { open } = this
    if (!open) return
    // Cleared before the first yield; the local `open` keeps the text for the closing events.
    this.open = undefined
    const { textEvent, partEvent, part, members } = textForms[open.kind]
    yield { type: `${textEvent}.done`, ...this.placeOf(open), text: open.text }
    yield { type: `${partEvent}.done`, ...this.placeOf(open), part: part(open.text) }
    // This has to come last, because `done` pushes the item and so moves the index that the two
    // events above still use. The extras appear only in this finished form and win over a member
    // of the same name.
    yield this.done({ id: open.id, type: open.kind, ...members([part(open.text)]), ...open.extras })
  }

  /** A reasoning item with nothing to show, for what only the model will read again. */
  *hiddenReasoning(extras: object): Events {
    yield* this.endText()
    const item = { id: newId('rs'), type: 'reasoning', summary: [] }
    yield this.added(item)
    yield this.done({ ...item, ...extras })
  }

  *call({ callId, name, namespace, isFreeform, input }: WrittenCall): Events {
    yield* this.endText()
    const [type, member, deltaEvent] = isFreeform
      ? ['custom_tool_call', 'input', 'response.custom_tool_call_input.delta']
      : ['function_call', 'arguments', 'response.function_call_arguments.delta']
    const item = { id: newId('fc'), type, call_id: callId, name, namespace }
    // The item is announced with empty input and the whole input follows as a single delta, so
    // joining the deltas gives the same string as the finished item.
    yield this.added({ ...item, [member]: '' })
    yield { type: deltaEvent, item_id: item.id, output_index: this.output.length, delta: input }
    yield this.done({ ...item, [member]: input })
  }

  /** With a reason, the answer is incomplete. */
  *end({ inputTokens, outputTokens, cachedTokens = 0, reasoningTokens = 0 }: Usage, reason?: string): Events {
    yield* this.endText()
    const status = reason ? 'incomplete' : 'completed'
    // The total is input plus output only: 100 in, 20 out and 40 cached give 120, since the two
    // details aren't added.
    const usage = {
      input_tokens: inputTokens,
      output_tokens: outputTokens,
      total_tokens: inputTokens + outputTokens,
      input_tokens_details: { cached_tokens: cachedTokens },
      output_tokens_details: { reasoning_tokens: reasoningTokens },
    }
    const response = { ...this.response(status), usage, incomplete_details: reason && { reason } }
    yield { type: `response.${status}`, response }
  }

  private *beginText(kind: TextKind, extras?: object) {
    yield* this.endText()
    const { idKind, partEvent, part, members } = textForms[kind]
    const open = { kind, id: newId(idKind), text: '', extras }
    // The stored object is also the returned one, so the text that `write` appends is the text
    // that `endText` reads.
    this.open = open
    yield this.added({ id: open.id, type: kind, ...members([]) })
    yield { type: `${partEvent}.added`, ...this.placeOf(open), part: part('') }
    return open
  }

  private placeOf({ kind, id }: { kind: TextKind; id: string }) {
    return { item_id: id, output_index: this.output.length, ...textForms[kind].place }
  }

  private added(item: Item): ModelEvent {
    return { type: 'response.output_item.added', output_index: this.output.length, item }
  }

  private done(item: Item): ModelEvent {
    // `push` returns the new length, so the first item gets 1 - 1 = 0, the index that `added` gave
    // it while the list was empty.
    return { type: 'response.output_item.done', output_index: this.output.push(item) - 1, item }
  }

  private response(status: string) {
    // Copied, so that an event already handed out doesn't change when later items are pushed.
    return { id: this.id, object: 'response', model: this.model, status, output: [...this.output] }
  }
}
