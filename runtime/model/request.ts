/*
 * Turns a prompt into the JSON body of a streaming request to the model service. The body is built
 * once without pictures to learn its size, and a second time if some pictures fit into the room
 * that is left. Developer texts come first in the input, then the conversation's entries in their
 * order, each translated by `inputOf`. That order matters, because the form of a tool's result
 * follows from the call before it.
 */
import { isRecord, parseJson } from '../../lib/pure/records.ts'
import type { ModelInfo } from '../config/model-catalog.ts'
import type { Tool } from '../tools/tool.ts'
import type { Call, Entry, Part, Picture } from './conversation.ts'
import { picturesThatFit, readDataUrls } from './pictures.ts'

/**
 * Without `picturesFolder` no picture is sent, even to a model that takes them. A null `effort`
 * leaves out the whole reasoning part.
 */
export interface Prompt {
  model: ModelInfo
  effort: string | null
  instructions: string | null
  developerTexts: string[]
  entries: Entry[]
  tools: Tool[]
  picturesFolder?: string
}

type WireItem = Record<string, unknown>
/**
 * Keys are compared by identity, so a lookup works only with the very `Picture` objects that stand
 * in the entries; a copy would count as left out.
 */
type PictureUrls = ReadonlyMap<Picture, string>

/** Every request carries the whole conversation: nothing is kept at the model service. */
export async function requestBodyOf(prompt: Prompt, reasoningSummary: string | undefined): Promise<string> {
  const { model, entries, picturesFolder } = prompt
  // With an empty map each picture becomes a short remark, so this is both the text to measure and
  // a complete body to fall back on.
  const withoutPictures = toJson(requestOf(prompt, reasoningSummary, new Map()))
  // Bytes are counted, not characters: 基 has length 1 but takes three bytes.
  const pictures = model.takesImages ? picturesThatFit(entries, Buffer.byteLength(withoutPictures)) : []
  if (!picturesFolder || pictures.length === 0) return withoutPictures
  return toJson(requestOf(prompt, reasoningSummary, await readDataUrls(picturesFolder, pictures)))
}

/** A tool may have cut its text inside a character, for which a service would refuse this and every later request. */
function toJson(request: WireItem): string {
  return JSON.stringify(request, (_key, value) => (typeof value === 'string' ? value.toWellFormed() : value))
}

function requestOf(prompt: Prompt, reasoningSummary: string | undefined, urls: PictureUrls): WireItem {
  const { model, effort, instructions, developerTexts, tools } = prompt
  const summary = model.takesReasoningSummary ? reasoningSummary : undefined
  // `JSON.stringify` drops keys whose value is undefined, and spreading false or null adds none,
  // so absent options leave no key behind.
  return {
    model: model.id,
    instructions: instructions ?? undefined,
    input: [
      ...developerTexts.map(text => message('developer', [{ type: 'input_text', text }])),
      ...inputOf(prompt, urls),
    ],
    ...(tools.length > 0 && { tools: declare(tools), tool_choice: 'auto' }),
    ...(effort && { reasoning: { effort, summary }, include: ['reasoning.encrypted_content'] }),
    store: false,
    stream: true,
  }
}

function inputOf({ entries, tools, model }: Prompt, urls: PictureUrls): WireItem[] {
  // A name may stand in a request in one form only, and the thread's last model may have had the other.
  const freeformNames = new Set(tools.filter(tool => tool.parameters === 'text').map(tool => tool.name))
  // Filled by calls and read by their results, which works because `flatMap` visits the entries in
  // order.
  const freeformCalls = new Set<string>()
  const contentOf = (parts: Part[]) => parts.map(part => partOf(part, urls))

  return entries.flatMap((entry): WireItem[] => {
    switch (entry.type) {
      case 'user':
        return [message('user', contentOf(entry.parts))]
      case 'note':
        return [message('user', [{ type: 'input_text', text: `<runtime_note>\n${entry.text}\n</runtime_note>` }])]
      case 'assistant':
        return [message('assistant', [{ type: 'output_text', text: entry.text }])]
      case 'reasoning':
        // Reasoning goes back only to the model that produced it; after a change of model it is
        // skipped.
        return entry.model === model.id ? [entry.item] : []
      case 'call':
        // If a `callId` occurs again, the latest call decides, hence the deletion.
        if (freeformNames.has(entry.name)) freeformCalls.add(entry.callId)
        else freeformCalls.delete(entry.callId)
        return [callOf(entry, freeformNames.has(entry.name))]
      case 'result': {
        const content = contentOf(entry.parts)
        // A picture that was left out is a text part by now, so such a result still goes out as
        // one string. A single picture that is sent turns the output into a list.
        const isText = content.every(part => 'text' in part)
        const output = isText ? content.map(part => part.text).join('\n') : content
        // The result has to take the same form as its call above.
        const type = freeformCalls.has(entry.callId) ? 'custom_tool_call_output' : 'function_call_output'
        return [{ type, call_id: entry.callId, output }]
      }
      default:
        return []
    }
  })
}

const message = (role: string, content: WireItem[]): WireItem => ({ type: 'message', role, content })

function partOf(part: Part, urls: PictureUrls): WireItem {
  if (part.type === 'text') return { type: 'input_text', text: part.text }
  const url = urls.get(part)
  // No URL means that the picture didn't fit, that its file is missing, or that the model takes
  // none.
  return url ? { type: 'input_image', image_url: url } : { type: 'input_text', text: '[A picture was left out here.]' }
}

function callOf({ callId, name, namespace, isFreeform, input }: Call, asFreeform: boolean): WireItem {
  const call = { call_id: callId, name, namespace }
  if (asFreeform) return { type: 'custom_tool_call', ...call, input }
  // Some services refuse a whole request over arguments that the model once wrote badly.
  const isObject = !isFreeform && isRecord(parseJson(input))
  // Arguments must be a JSON object. Freeform input is wrapped even if it looks like one: `ls`
  // becomes `{"input":"ls"}`, and empty input becomes `{}`.
  return { type: 'function_call', ...call, arguments: isObject ? input : JSON.stringify(input ? { input } : {}) }
}

/** Tools as the model service wants them declared: those of a namespace together in one entry. */
export function declare(tools: Tool[]): WireItem[] {
  const declared: WireItem[] = []
  const namespaces = new Map<string, WireItem[]>()
  for (const { name, namespace, description, parameters } of tools) {
    const declaration =
      parameters === 'text'
        ? { type: 'custom', name, description }
        : { type: 'function', name, description, parameters, strict: false }
    // The first tool of a namespace fixes the place of the entry and its description. Tools a,
    // n.b, c, n.d give a, n with b and d, then c.
    if (namespace && !namespaces.has(namespace.name)) {
      const members: WireItem[] = []
      namespaces.set(namespace.name, members)
      declared.push({ type: 'namespace', ...namespace, tools: members })
    }
    // The list is the same array that the namespace's entry holds, so a later push still shows up
    // in `declared`.
    const list = (namespace && namespaces.get(namespace.name)) ?? declared
    list.push(declaration)
  }
  return declared
}
