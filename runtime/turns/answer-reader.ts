/*
 * Reads the event stream of one answer. Deltas feed an open item, so the client sees text as it is
 * written, while finished output items become the entries and calls that the caller gets. `finish`
 * settles what is still open once the stream ends. The state belongs to a single answer, so each
 * request needs a new reader.
 */
import type { Call, Entry } from '../model/conversation.ts'
import { isCall, type ModelEvent, type OutputItem, readOutputItem, textsOf } from '../model/events.ts'
import type { ActiveTurn } from './active-turn.ts'
import { itemTextLength } from './limits.ts'
import type { LiveItem } from './live-item.ts'

export interface Answer {
  entries: Entry[]
  /**
   * The same objects that stand at the end of `entries`.
   */
  calls: Call[]
  /**
   * Undefined when no usage was reported, or a count of zero.
   */
  totalTokens: number | undefined
}

interface Message {
  item: LiveItem<'agentMessage'>
  /**
   * Grows by deltas only, up to `itemTextLength`. The finished text goes to the item and the
   * entries, not here.
   */
  text: string
  isDone: boolean
}

interface Reasoning {
  item: LiveItem<'reasoning'>
  summary: string[]
  content: string[]
}

/** Turns the events of one model answer into items for the client and entries for the conversation. */
export class AnswerReader {
  private readonly entries: Entry[] = []
  /**
   * Output items handled so far. With two done and three listed in the last event, `slice(2)`
   * leaves just the third.
   */
  private doneCount = 0
  private totalTokens: number | undefined
  /** It stays open after its last word: only what follows shows whether it is the final answer. */
  private message: Message | undefined
  private reasoning: Reasoning | undefined

  constructor(
    private readonly turn: ActiveTurn,
    private readonly modelId: string,
  ) {}

  async read(events: AsyncIterable<ModelEvent>): Promise<Answer> {
    for await (const event of events) {
      this.turn.signal.throwIfAborted()
      this.take(event)
    }
    return this.finish()
  }

  private take(event: ModelEvent): void {
    switch (event.type) {
      case 'response.output_text.delta':
        this.addText(event.delta)
        break
      // A call that begins proves that the finished message before it wasn't the final answer, so
      // the message needn't wait for the end of the stream.
      case 'response.output_item.added':
        // A long patch may take minutes to write.
        if (isCall(event.item) && this.message?.isDone) this.closeMessage('commentary')
        break
      case 'response.output_item.done':
        this.finishItem(event.item)
        break
      case 'response.completed':
        // Some services list their output only here.
        for (const item of event.response.output.slice(this.doneCount)) this.finishItem(item)
        this.totalTokens = event.response.usage?.total_tokens || undefined
        break
      default:
        this.addReasoning(event)
    }
  }

  private finish(): Answer {
    // A message whose end was never announced still enters the conversation, with the text that
    // was streamed. A finished one was added by `finishMessage` and must not be added twice.
    if (this.message && !this.message.isDone) this.entries.push({ type: 'assistant', text: this.message.text })
    const calls = this.entries.filter(entry => entry.type === 'call')
    this.reasoning?.item.complete('completed')
    this.closeMessage(calls.length > 0 ? 'commentary' : 'final_answer')
    // Nothing may stand between the calls and their results.
    const entries = [...this.entries.filter(entry => entry.type !== 'call'), ...calls]
    return { entries, calls, totalTokens: this.totalTokens }
  }

  private addText(delta: string): void {
    const message = this.openMessage()
    // The text never outgrows the limit, so the room is never negative, which would make `slice`
    // count from the end. With room for 3, "abcde" gives "abc", and with none an empty piece.
    const piece = delta.slice(0, itemTextLength - message.text.length)
    message.text += piece
    message.item.update({ text: message.text })
    message.item.stream({ method: 'item/agentMessage/delta' }, piece)
  }

  private addReasoning(event: Extract<ModelEvent, { type: `response.reasoning${string}` }>): void {
    const { item, summary, content } = this.openReasoning()
    if (event.type === 'response.reasoning_text.delta') {
      const piece = appendToPart(content, event.content_index, event.delta)
      item.stream({ method: 'item/reasoning/textDelta', contentIndex: event.content_index }, piece)
    } else {
      const piece = appendToPart(summary, event.summary_index, event.delta)
      item.stream({ method: 'item/reasoning/summaryTextDelta', summaryIndex: event.summary_index }, piece)
    }
  }

  private finishItem(raw: Record<string, unknown>): void {
    // Counts unreadable items too, since `slice` goes by position in the output.
    this.doneCount++
    const output = readOutputItem(raw)
    if (!output) return
    if (output.type === 'message') this.finishMessage(textsOf(output.content).join(''))
    else if (output.type === 'reasoning') this.finishReasoning(output, raw)
    else this.entries.push(callOf(output))
  }

  private finishMessage(wholeText: string): void {
    // The streamed text fills in for an empty final one, but only while its message is unfinished.
    // Otherwise the previous message would be stored again.
    const text = wholeText || (this.message?.isDone === false ? this.message.text : '')
    if (!text) return
    const message = this.openMessage()
    message.isDone = true
    // Only the client's item is cut. The conversation keeps the whole text.
    message.item.update({ text: text.slice(0, itemTextLength) })
    this.entries.push({ type: 'assistant', text })
  }

  private finishReasoning(output: Extract<OutputItem, { type: 'reasoning' }>, raw: Record<string, unknown>): void {
    // A model may need its own reasoning back to go on after a call. Its id would name something stored there.
    const { id: _id, status: _status, ...item } = raw
    this.entries.push({ type: 'reasoning', model: this.modelId, item })
    const summary = textsOf(output.summary)
    const content = textsOf(output.content)
    // The finished lists replace the streamed ones, and an empty list leaves those as they are.
    // With neither lists nor deltas no item is started, though the entry is stored.
    if (summary.length > 0) this.openReasoning().item.update({ summary })
    if (content.length > 0) this.openReasoning().item.update({ content })
    this.reasoning?.item.complete('completed')
    this.reasoning = undefined
  }

  private openMessage(): Message {
    // Text after a finished message begins a new one, which shows that the finished one was not
    // the last.
    if (this.message?.isDone) this.closeMessage('commentary')
    this.message ??= { item: this.turn.startItem('agentMessage', { text: '', phase: null }), text: '', isDone: false }
    return this.message
  }

  private closeMessage(phase: 'commentary' | 'final_answer'): void {
    this.message?.item.complete('completed', { phase })
    this.message = undefined
  }

  private openReasoning(): Reasoning {
    if (this.reasoning) return this.reasoning
    // The item holds these very lists, so it grows with them.
    const parts = { summary: [], content: [] }
    this.reasoning = { item: this.turn.startItem('reasoning', parts), ...parts }
    return this.reasoning
  }
}

/** Returns as much of the delta as there was room for. */
function appendToPart(parts: string[], index: number, delta: string): string {
  // The parts of a list share one limit: two parts of 4 and 6 characters use up 10 of it.
  const piece = delta.slice(0, itemTextLength - parts.reduce((length, part) => length + part.length, 0))
  // An index may lie beyond the end. With one part and index 2, two empty parts are added, and the
  // piece goes into the second.
  while (parts.length <= index) parts.push('')
  parts[index] += piece
  return piece
}

function callOf(output: Extract<OutputItem, { call_id: string }>): Call {
  // Free text and JSON arguments arrive in different fields. The flag records which it was, and
  // `input` takes the value over as it came.
  const isFreeform = output.type === 'custom_tool_call'
  return {
    type: 'call',
    callId: output.call_id,
    name: output.name,
    namespace: output.namespace ?? undefined,
    isFreeform,
    input: isFreeform ? output.input : output.arguments,
  }
}
