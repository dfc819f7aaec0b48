import type { PlanStep } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import { type Entry, estimateTokens, textPart } from '../model/conversation.ts'
import { ModelFailure } from '../model/failure.ts'
import type { Prompt } from '../model/request.ts'
import type { ActiveTurn } from './active-turn.ts'

const fallbackPrompt = 'Summarise this conversation for another model that will go on with the task.'
/** The share of the window in which the user's latest messages are kept word for word. */
const keptMessagesShare = 0.1
const summaryAttempts = 4

/** A single message that the model hasn't worked on can't be made shorter. */
export function canCompact(entries: Entry[]): boolean {
  return entries.filter(entry => ['user', 'assistant', 'call'].includes(entry.type)).length > 1
}

export const isWindowExceeded = (error: unknown): boolean =>
  error instanceof ModelFailure && error.kind === 'contextWindowExceeded'

/** Replaces what the model is shown by a summary. The client's history stays whole. */
export async function compact(core: Core, turn: ActiveTurn, prompt: Prompt): Promise<void> {
  const item = turn.startItem('contextCompaction', {})
  const summary = await summarise(core, prompt, turn.signal)
  if (!summary.trim()) throw new ModelFailure('The model gave no summary of the conversation', 'contextWindowExceeded')
  turn.remember(restartFrom(prompt.entries, summary, prompt.model.contextWindowTokens * keptMessagesShare))
  item.complete('completed')
}

async function summarise({ config, modelClient }: Core, prompt: Prompt, signal: AbortSignal): Promise<string> {
  const request: Entry = { type: 'user', parts: [textPart(config.compactPrompt ?? fallbackPrompt)] }
  let entries = fitInto(prompt.entries, prompt.model.contextWindowTokens)
  for (let attempt = 1; ; attempt++) {
    try {
      return await modelClient.answerText({ ...prompt, tools: [], entries: [...entries, request] }, signal)
    } catch (error) {
      if (!isWindowExceeded(error) || attempt === summaryAttempts) throw error
      entries = fitInto(entries, totalTokens(entries) * 0.7)
    }
  }
}

const totalTokens = (entries: Entry[]) => entries.reduce((sum, entry) => sum + estimateTokens(entry), 0)

/** Gives up the oldest results first, then whole entries, but never a call without its result. */
function fitInto(entries: Entry[], limitTokens: number): Entry[] {
  let excessTokens = totalTokens(entries) - limitTokens
  const emptied = entries.map((entry): Entry => {
    if (excessTokens <= 0 || entry.type !== 'result') return entry
    excessTokens -= estimateTokens(entry)
    return { ...entry, parts: [textPart('[Left out.]')] }
  })
  const droppedCalls = new Set<string>()
  return emptied.filter(entry => {
    if (entry.type === 'result') return !droppedCalls.has(entry.callId)
    if (excessTokens <= 0) return true
    excessTokens -= estimateTokens(entry)
    if (entry.type === 'call') droppedCalls.add(entry.callId)
    return false
  })
}

/** The plan is carried over by us, word for word: a summary may forget a step. */
function restartFrom(entries: Entry[], summary: string, keptTokens: number): Entry[] {
  const plan = entries.findLast(entry => entry.type === 'plan')
  const heading = 'The conversation so far was replaced by this summary. Go on with the task.'
  return [
    { type: 'restart' },
    ...latestMessages(entries, keptTokens),
    { type: 'note', text: [heading, summary, ...(plan ? [describePlan(plan.steps)] : [])].join('\n\n') },
    ...(plan ? [plan] : []),
    ...entries.filter(entry => entry.type === 'discovery'),
  ]
}

/** The one that still waits for its answer is kept whatever its size: to fail on it is better than to lose it. */
function latestMessages(entries: Entry[], limitTokens: number): Entry[] {
  let roomTokens = limitTokens
  const newestFirst = entries.filter(entry => entry.type === 'user').reverse()
  return newestFirst
    .filter(entry => {
      roomTokens -= estimateTokens(entry)
      return roomTokens >= 0 || entry === entries.at(-1)
    })
    .reverse()
}

function describePlan(steps: PlanStep[]): string {
  return ['The plan as it stands:', ...steps.map(({ step, status }) => `- [${status}] ${step}`)].join('\n')
}
