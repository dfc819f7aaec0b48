/*
 * Builds the body of a streamed Chat Completions request from a request in the Responses form. The
 * input items are folded in order into one list, where an item that is carried over either extends
 * the last message or opens a new one. Only then are messages without content or calls dropped,
 * the reasoning fields evened out among the assistant's messages, and thinking moved into the
 * content. Declared tools and past calls get their names from one function, which `callOf` also
 * uses to find the tool that an answer names.
 */
import * as v from 'valibot'
import { sha256 } from '../../store/tokens.ts'
import {
  type Call,
  type DeclaredTool,
  type InputItem,
  isCall,
  isResult,
  type ModelRequest,
  textOf,
  toolsOf,
} from '../model-request.ts'
import { type ReasoningDetail, reasoningOrigin } from './chat-reasoning.ts'

interface ChatMessage {
  role: string
  content: string | null
  reasoning_content?: string
  reasoning?: string
  reasoning_details?: ReasoningDetail[]
  thinking?: string
  tool_calls?: object[]
  tool_call_id?: string
}

const freeformParameters = {
  type: 'object',
  properties: { input: { type: 'string', description: 'The complete input for this tool.' } },
  required: ['input'],
}

/** Chat Completions knows no namespaces, and allows a name 64 plain characters. */
export function chatNameOf({ name, namespace }: { name: string; namespace?: string | null }): string {
  // `search` in `vrd` becomes `vrd__search`. A joined name that is too long or holds, say, a dot
  // gives way to a hash of itself, which comes out the same each time, so the answer can still be
  // matched to its tool.
  const joined = namespace ? `${namespace}__${name}` : name
  return /^[\w-]{1,64}$/.test(joined) ? joined : `tool_${sha256(joined).slice(0, 32)}`
}

export function chatRequestOf(request: ModelRequest, model: string) {
  const tools = toolsOf(request).map(chatToolOf)
  const messages: ChatMessage[] = request.instructions ? [{ role: 'system', content: request.instructions }] : []
  for (const item of request.input) addMessage(messages, item, model)
  // A message that got nothing but reasoning still has null content and no calls. It must go
  // before the fields are filled, or its field would be added to all the other answers.
  const said = messages.filter(({ content, tool_calls }) => content !== null || tool_calls)
  fillReasoningFields(said.filter(({ role }) => role === 'assistant'))
  return {
    model,
    messages: said.map(withThinkingPart),
    ...(tools.length > 0 && { tools }),
    stream: true,
    stream_options: { include_usage: true },
  }
}

function chatToolOf(tool: DeclaredTool) {
  const parameters = tool.type === 'function' ? tool.parameters : freeformParameters
  return { type: 'function', function: { name: chatNameOf(tool), description: tool.description ?? '', parameters } }
}

function addMessage(messages: ChatMessage[], item: InputItem, model: string): void {
  if (isResult(item)) {
    messages.push({ role: 'tool', tool_call_id: item.call_id, content: textOf(item) })
  } else if (isCall(item)) {
    // Calls in a row share one message with the text or reasoning just before them. A result in
    // between makes the next call open a new one.
    const answer = lastOf(messages, 'assistant')
    answer.tool_calls = [...(answer.tool_calls ?? []), chatCallOf(item)]
  } else if (item.type === 'reasoning') {
    addReasoning(messages, item, model)
  } else {
    // Many services take one system message only, and no two of one role in a row.
    const message = lastOf(messages, item.role === 'developer' ? 'system' : item.role)
    message.content = [message.content, textOf(item)].filter(Boolean).join('\n\n')
  }
}

function addReasoning(messages: ChatMessage[], item: Extract<InputItem, { type: 'reasoning' }>, model: string): void {
  const origin = v.safeParse(reasoningOrigin, item.origin)
  // A thread outlives the settings, and one model's reasoning may get the whole request refused by the next.
  if (!origin.success || origin.output.model !== model) return
  const { name, details } = origin.output
  const answer = lastOf(messages, 'assistant')
  if (name === 'reasoning_details') answer[name] = [...(answer[name] ?? []), ...details]
  else answer[name] = (answer[name] ?? '') + item.summary.map(({ text }) => text).join('')
}

/** A service that wants its reasoning back also wants the field where the model had nothing to think. */
function fillReasoningFields(answers: ChatMessage[]): void {
  // `in` asks whether the field is there, so an empty string counts as use too.
  const isUsed = (name: keyof ChatMessage) => answers.some(answer => name in answer)
  const usesContent = isUsed('reasoning_content')
  const usesReasoning = isUsed('reasoning')
  const usesDetails = isUsed('reasoning_details')
  for (const answer of answers) {
    if (usesContent) answer.reasoning_content ??= ''
    if (usesReasoning) answer.reasoning ??= ''
    if (usesDetails) answer.reasoning_details ??= []
  }
}

function withThinkingPart({ thinking, ...message }: ChatMessage) {
  if (!thinking) return message
  // The thought comes first and turns the content into a list of parts; null or empty content adds
  // no part of its own.
  const thought = { type: 'thinking', thinking: [{ type: 'text', text: thinking }] }
  return { ...message, content: message.content ? [thought, { type: 'text', text: message.content }] : [thought] }
}

/** The last message if it has this role; otherwise a new one. */
function lastOf(messages: ChatMessage[], role: string): ChatMessage {
  // Callers change the returned message in place, as it is already in the list.
  const last = messages.at(-1)
  if (last?.role === role) return last
  const message = { role, content: null }
  messages.push(message)
  return message
}

function chatCallOf(call: Call) {
  // `+x` becomes `{"input":"+x"}`, the shape that `freeformParameters` declares and `unwrapped`
  // undoes in the answer.
  const input = call.type === 'function_call' ? call.arguments : JSON.stringify({ input: call.input })
  return { id: call.call_id, type: 'function', function: { name: chatNameOf(call), arguments: input } }
}
