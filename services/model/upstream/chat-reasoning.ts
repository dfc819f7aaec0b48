import * as v from 'valibot'

const text = v.nullish(v.string(), '')

export const reasoningDetail = v.looseObject({
  type: v.nullish(v.string()),
  index: v.nullish(v.number()),
  text: v.nullish(v.string()),
  summary: v.nullish(v.string()),
  signature: v.nullish(v.string()),
})
export type ReasoningDetail = v.InferOutput<typeof reasoningDetail>

/**
 * Goes along in a reasoning item, which the runtime keeps and sends back whole. Services name their reasoning
 * differently; some refuse a turn with tools without it, and some refuse any name but their own.
 */
export const reasoningOrigin = v.object({
  model: v.string(),
  /** `thinking` is a part of the content; the others are fields of the message. */
  name: v.picklist(['reasoning_content', 'reasoning', 'reasoning_details', 'thinking']),
  details: v.optional(v.array(reasoningDetail), []),
})
export type ReasoningName = v.InferOutput<typeof reasoningOrigin>['name']

export const reasoningFields = {
  reasoning_content: text,
  reasoning: text,
  reasoning_details: v.nullish(v.array(reasoningDetail), []),
}

/** Services that fill several of these fields put the same words into each. */
export function findReasoning(delta: v.InferOutput<v.ObjectSchema<typeof reasoningFields, undefined>>) {
  const candidates: { name: ReasoningName; text: string }[] = [
    { name: 'reasoning_content', text: delta.reasoning_content },
    { name: 'reasoning', text: delta.reasoning },
    { name: 'reasoning_details', text: delta.reasoning_details.map(wordsOf).join('') },
  ]
  return candidates.find(candidate => candidate.text)
}

/** A signature holds for the whole text of its block, so the streamed pieces must be one block again. */
export function addDetail(details: ReasoningDetail[], piece: ReasoningDetail): void {
  const block = details.at(-1)
  if (!block || !continues(block, piece)) {
    details.push({ ...piece })
    return
  }
  for (const [key, value] of Object.entries(piece)) {
    if (key === 'text' || key === 'summary') block[key] = (block[key] ?? '') + (piece[key] ?? '')
    else if (value) block[key] = value
  }
}

function continues(block: ReasoningDetail, piece: ReasoningDetail): boolean {
  // Encrypted data comes whole, and several blocks of it may share an index.
  if (piece.data || block.type !== piece.type || block.index !== piece.index) return false
  return !(block.signature && wordsOf(piece))
}

const wordsOf = (detail: ReasoningDetail) => detail.text || detail.summary || ''
