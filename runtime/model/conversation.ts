import type { PlanStep } from '../../common/runtime/index.ts'
import { bytesPerToken } from '../config/model-catalog.ts'

const tokensPerPicture = 2000

/** A scaled copy in the thread's own folder. */
export interface Picture {
  type: 'picture'
  file: string
  mime: string
  bytes: number
}

export type Part = { type: 'text'; text: string } | Picture

export interface Call {
  type: 'call'
  callId: string
  name: string
  namespace?: string
  /** Whether `input` is free text rather than JSON. */
  isFreeform: boolean
  input: string
}

/** One step of what the model is shown, in a form that doesn't depend on the model, since a thread may change it. */
export type Entry =
  | { type: 'user'; parts: Part[] }
  | { type: 'assistant'; text: string }
  /** Neither the user's words nor the model's: a summary, another agent's message, a remark of the runtime. */
  | { type: 'note'; text: string }
  | { type: 'reasoning'; model: string; item: Record<string, unknown> }
  | Call
  | { type: 'result'; callId: string; parts: Part[]; secret?: boolean }
  // The rest is never sent. It stands here so that a copy gets the state of the turn at which it ends.
  | { type: 'usage'; totalTokens: number }
  | { type: 'plan'; steps: PlanStep[] }
  | { type: 'discovery'; toolKeys: string[] }
  | { type: 'restart' }

export const textPart = (text: string): Part => ({ type: 'text', text })

/** Calls that were cut off, or never begun. */
export function unansweredCalls(entries: Entry[]): Call[] {
  const open = new Map<string, Call>()
  for (const entry of entries) {
    if (entry.type === 'call') open.set(entry.callId, entry)
    if (entry.type === 'result') open.delete(entry.callId)
  }
  return [...open.values()]
}

/** The model's own count at its last answer, and an estimate of what came since. */
export function usedTokens(entries: Entry[]): number {
  return entries.reduce(
    (total, entry) => (entry.type === 'usage' ? entry.totalTokens : total + estimateTokens(entry)),
    0,
  )
}

export function estimateTokens(entry: Entry): number {
  if ('parts' in entry) {
    return entry.parts.reduce((sum, part) => sum + (part.type === 'text' ? tokensIn(part.text) : tokensPerPicture), 0)
  }
  if ('text' in entry) return tokensIn(entry.text)
  return entry.type === 'call' ? tokensIn(entry.input) : 0
}

const tokensIn = (text: string) => Math.ceil(Buffer.byteLength(text) / bytesPerToken)
