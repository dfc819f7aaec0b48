/*
 * Plays written steps as if a model were answering. Each request takes the oldest ordered answer,
 * or else one worked out by the script, and an `AnswerWriter` turns its steps into events. The
 * steps run strictly in order, with pauses, waits and failures among them, and the stream closes
 * with an estimate of the tokens used. Orders are shared by all requests to the same instance, so
 * who iterates first gets the first.
 */
import { once } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Clock } from '../store/clock.ts'
import { newId } from '../store/tokens.ts'
import { AnswerWriter, type WrittenCall } from './answer-writer.ts'
import { ModelFailure } from './failure.ts'
import type { Model, ModelEvent } from './model.ts'
import { defaultModelId, type ModelEntry } from './model-entry.ts'
import { type ModelRequest, textOf, toolsOf } from './model-request.ts'
import { defaultScript, suggestedTask } from './scripts/default-script.ts'
import type { Answer, Script, Step, Wait } from './scripts/language.ts'
import { answerDue } from './scripts/replay.ts'

const quickModelId = 'vrd-quick'
/**
 * Cuts by code points, so no surrogate pair is split, and the `s` flag keeps line breaks, which
 * would otherwise be lost. “Hello world” becomes “Hello ” and “world”.
 */
const textPiece = /.{1,6}/gsu
const bytesPerToken = 4

const abilities = {
  max_input_tokens: 256_000,
  input_modalities: ['text', 'image'],
  apply_patch_tool_type: 'freeform',
  supports_search_tool: false,
  reasoning_efforts: ['low', 'high', 'max'],
} satisfies Partial<ModelEntry>

interface ScriptedModelDependencies {
  clock: Clock
  /** The pause after each piece of text, so that a person sees the answer grow. */
  paceMs?: number
}

/** Answers as it was ordered to, or else by its script. */
export class ScriptedModel implements Model {
  readonly description = 'the scripted model'
  readonly suggestion = suggestedTask
  readonly isMetered = true
  entries: ModelEntry[] = [
    { id: defaultModelId, display_name: '演示模型', description: '按脚本演示：读表格、画图、写报告', ...abilities },
    { id: quickModelId, display_name: '演示模型（快速）', description: '同一套脚本，回答立即出现', ...abilities },
  ]
  capabilities: Record<string, unknown> = { web_search: { version: 1 } }
  script: Script = defaultScript
  private readonly ordered: Answer[] = []
  private origin = ''

  constructor(private readonly dependencies: ScriptedModelDependencies) {}

  /** Orders one answer for each of the next requests. */
  next(...answers: Answer[]): void {
    this.ordered.push(...answers)
  }

  servedAt(origin: string): void {
    this.origin = origin
  }

  async *answer(request: ModelRequest, signal: AbortSignal): AsyncIterable<ModelEvent> {
    // A generator's body runs at the first read, so an order is taken then and not when `answer`
    // is called.
    const steps = this.ordered.shift() ?? answerDue(this.script, request, this.origin)
    const writer = new AnswerWriter(request.model)
    yield writer.begin()
    for (const step of steps) {
      // Steps after a truncation are never performed, though `usageOf` still counts them.
      if (step.kind === 'truncation') return yield* writer.end(usageOf(request, steps), 'max_output_tokens')
      yield* this.perform(step, writer, request, signal)
    }
    yield* writer.end(usageOf(request, steps))
  }

  private async *perform(step: Step, writer: AnswerWriter, request: ModelRequest, signal: AbortSignal) {
    const { clock, paceMs } = this.dependencies
    switch (step.kind) {
      case 'message':
      case 'reasoning':
        for (const [piece] of step.text.matchAll(textPiece)) {
          yield* writer.write(step.kind, piece)
          // Without a pace, or for the quick model, each piece still gives up one turn of the
          // event loop, so that other work can run between pieces.
          await (paceMs && request.model !== quickModelId ? clock.sleep(paceMs, signal) : nextTurn())
        }
        return
      case 'call':
        return yield* writer.call(callOf(step.tool, step.input, request))
      case 'silence':
        return await waitFor(clock, step.wait, signal)
      case 'late-stop':
        // Plays a model that is slow to stop: it waits for the abort, then goes on for `wait`. The
        // signal is left out of the second wait because, already aborted, it would cut it short.
        await stopOf(signal)
        return await waitFor(clock, step.wait)
      case 'failure':
        throw new ModelFailure(step.code, `The script ordered ${step.code}`, step.details)
      default:
        // Emits nothing: `answer` handles truncation, and `usageOf` reads usage. The `satisfies`
        // makes the type check fail when a new kind of step has no case here.
        step.kind satisfies 'truncation' | 'usage'
    }
  }
}

function callOf(tool: string, input: object | string, request: ModelRequest): WrittenCall {
  // “collaboration.spawn_agent” gives the name `spawn_agent` and the namespace `collaboration`;
  // “run_command” has no namespace, and then matches only a tool declared without one.
  const [name = tool, namespace] = tool.split('.').reverse()
  const declared = toolsOf(request).find(entry => entry.name === name && entry.namespace === namespace)
  const isFreeform = declared?.type === 'custom'
  return { callId: newId('call'), name, namespace, isFreeform, input: inputText(input, isFreeform) }
}

/**
 * A freeform tool takes bare text, so the values are joined by line breaks and their names
 * dropped: `{ a: 'x', b: 'y' }` becomes “x” and “y” on two lines.
 */
function inputText(input: object | string, isFreeform: boolean): string {
  if (typeof input === 'string') return input
  return isFreeform ? Object.values(input).join('\n') : JSON.stringify(input)
}

/**
 * A `usage` step overrides the estimate of the input, even with 0. Otherwise UTF-8 bytes are
 * divided by four and rounded up: 10 bytes make 3 tokens.
 */
function usageOf({ instructions = '', input }: ModelRequest, steps: Answer) {
  const tokensIn = (text: string) => Math.ceil(Buffer.byteLength(text) / bytesPerToken)
  const reported = steps.find(step => step.kind === 'usage')?.inputTokens
  return {
    inputTokens: reported ?? tokensIn(instructions + input.map(textOf).join('')),
    outputTokens: tokensIn(JSON.stringify(steps)),
  }
}

async function waitFor(clock: Clock, wait: Wait, signal?: AbortSignal): Promise<void> {
  if (typeof wait === 'number') return clock.sleep(wait, signal)
  // An abort ends this wait without an error, so the steps that follow still run.
  await Promise.race(signal ? [wait, stopOf(signal)] : [wait])
}

async function stopOf(signal: AbortSignal): Promise<void> {
  // An aborted signal doesn't fire again, so listening without this check would never return.
  if (!signal.aborted) await once(signal, 'abort')
}
