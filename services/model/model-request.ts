/*
 * Defines the body that a model request may have, and checks what a schema alone can't express.
 * The request types are inferred from the schemas, so a change to a schema changes the types too.
 * `requireAnswerable` takes a body that has already been parsed and checks it against the
 * directory: the model has to be listed, calls and results have to pair up, and pictures need a
 * model that takes them. The other helpers read tools and text out of a parsed request.
 */
import * as v from 'valibot'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { ModelEntry } from './model-entry.ts'

const name = v.pipe(v.string(), v.nonEmpty())

const part = v.variant('type', [
  v.looseObject({ type: v.picklist(['input_text', 'output_text']), text: v.string() }),
  v.looseObject({ type: v.literal('input_image'), image_url: name }),
])
const content = v.union([v.string(), v.array(part)])
const call = { call_id: name, name, namespace: v.nullish(name) }

/**
 * The objects are loose, so members that aren't named here are kept, but an item whose `type`
 * isn't listed is refused.
 */
const item = v.variant('type', [
  v.looseObject({
    type: v.literal('message'),
    role: v.picklist(['user', 'assistant', 'system', 'developer']),
    content,
  }),
  v.looseObject({
    type: v.literal('reasoning'),
    summary: v.optional(v.array(v.looseObject({ text: v.string() })), []),
    content: v.nullish(v.array(v.looseObject({}))),
  }),
  v.looseObject({ type: v.literal('function_call'), ...call, arguments: v.string() }),
  v.looseObject({ type: v.literal('custom_tool_call'), ...call, input: v.string() }),
  v.looseObject({
    type: v.picklist(['function_call_output', 'custom_tool_call_output']),
    call_id: name,
    output: content,
  }),
])

const described = { name, description: v.optional(v.string()) }
const tool = v.variant('type', [
  v.looseObject({ type: v.literal('function'), ...described, parameters: v.looseObject({}) }),
  v.looseObject({ type: v.literal('custom'), ...described }),
])
/**
 * A namespace holds plain tools only; one inside another is refused.
 */
const namespace = v.looseObject({ type: v.literal('namespace'), ...described, tools: v.array(tool) })

/** The Responses form, as far as the gateway serves it. Nothing is kept between requests. */
export const modelRequest = v.looseObject({
  model: name,
  instructions: v.optional(v.string()),
  input: v.pipe(v.array(item), v.minLength(1)),
  tools: v.optional(v.array(v.variant('type', [tool, namespace]))),
  reasoning: v.optional(v.looseObject({ effort: v.picklist(['low', 'high', 'max']) })),
  previous_response_id: v.optional(v.never()),
  stream: v.literal(true),
})

export type ModelRequest = v.InferOutput<typeof modelRequest>
export type InputItem = v.InferOutput<typeof item>
export type Call = Extract<InputItem, { type: 'function_call' | 'custom_tool_call' }>
export type DeclaredTool = v.InferOutput<typeof tool> & { namespace?: string }
type Result = Extract<InputItem, { type: 'function_call_output' | 'custom_tool_call_output' }>
type Content = v.InferOutput<typeof content>

/**
 * The suffix tells the two groups apart: `function_call_output` contains `_call` but doesn't end
 * with it, so a result is never taken for a call.
 */
export const isCall = (item: InputItem): item is Call => item.type.endsWith('_call')
export const isResult = (item: InputItem): item is Result => item.type.endsWith('_call_output')

/** Every tool, with those of a namespace taken out of it. */
export function toolsOf({ tools = [] }: ModelRequest): DeclaredTool[] {
  // A tool `search` inside the namespace `vrd` comes out as `search` with `namespace: 'vrd'`,
  // while a plain tool passes through unchanged.
  return tools.flatMap(entry =>
    entry.type === 'namespace' ? entry.tools.map(member => ({ ...member, namespace: entry.name })) : [entry],
  )
}

/** The text of a message or of a tool's result, without its pictures. */
export function textOf(item: InputItem): string {
  const said = contentOf(item)
  if (typeof said === 'string') return said
  // Pictures are dropped before joining, so they leave no blank lines: text, picture, text gives
  // two lines.
  return said.flatMap(piece => (piece.type === 'input_image' ? [] : [piece.text])).join('\n')
}

function contentOf(item: InputItem): Content {
  if (item.type === 'message') return item.content
  // Reasoning items and calls have no content in this sense and give an empty string.
  return isResult(item) ? item.output : ''
}

/** Refuses what a real model service would refuse, so that such a mistake shows with the scripted model too. */
export function requireAnswerable({ model, input }: ModelRequest, entries: ModelEntry[]): void {
  const entry = entries.find(({ id }) => id === model)
  if (!entry) throw new HttpRefusal(404, 'MODEL_NOT_FOUND', `The directory lists no model ${model}`)
  // Only the first complaint is told; the pictures aren't looked at when the calls are already
  // wrong.
  const complaint = complaintAboutCalls(input) ?? complaintAboutPictures(input, entry)
  if (complaint) throw new HttpRefusal(422, 'REQUEST_INVALID', `body.input ${complaint}`)
}

function complaintAboutCalls(input: InputItem[]): string | undefined {
  const open = new Set<string>()
  for (const item of input) {
    if (isCall(item)) open.add(item.call_id)
    // `delete` returns false when the id isn't open. That covers a result with no call, one placed
    // before its call, and a second result for the same call.
    if (isResult(item) && !open.delete(item.call_id)) return `has a result for ${item.call_id} without its call`
  }
  return open.size > 0 ? `has no result for ${[...open].join(', ')}` : undefined
}

function complaintAboutPictures(input: InputItem[], { id, input_modalities }: ModelEntry): string | undefined {
  // `options[1]` is the picture variant of `part`, so reordering those variants would break this
  // check. Content that is a plain string goes through `flatMap` as one piece and doesn't match.
  const hasPicture = input.flatMap<Content[number]>(contentOf).some(piece => v.is(part.options[1], piece))
  return hasPicture && !input_modalities.includes('image') ? `has a picture, which ${id} doesn't take` : undefined
}
