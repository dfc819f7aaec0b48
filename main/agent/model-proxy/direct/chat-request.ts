/*
 * Rewrites a request of the Responses form as a Chat Completions body, and returns it with the
 * tool names needed to translate the answer back. Tools are declared first, then the messages and
 * the tool choice are built through the same name table, so a call in the history bears the same
 * function name as its declaration. Input of an unknown kind throws, save that reasoning items are
 * left out.
 */
import { fieldsOf, isRecord, matches } from '../../../../lib/pure/records.ts'
import { ChatTools } from './chat-tools.ts'
import { requireProtocol } from './protocol-check.ts'

type Fields = Record<string, unknown>

interface ChatMessage {
  role: string
  content: string | null
  tool_calls?: object[]
  tool_call_id?: string
}

export interface ChatTranslation {
  body: Fields & { model: string; stream: boolean }
  tools: ChatTools
}

export function toChatCompletionsRequest(request: unknown): ChatTranslation {
  requireProtocol(isRecord(request) && typeof request.model === 'string', 'a request without a model')
  // The body has no field for a stored answer, so the whole history must be in the input.
  requireProtocol(!request.previous_response_id, 'a request that continues a stored answer')
  const tools = new ChatTools()
  const declared = tools.declare(request.tools ?? [])
  const messages = messagesOf(request, tools)
  const toolChoice = toolChoiceOf(request.tool_choice, tools)
  const stream = request.stream === true
  const { parallel_tool_calls } = request
  // Fields that are undefined here vanish when the body is turned into JSON. The tool choice and
  // the parallel setting are sent only along with tools.
  const body = {
    model: request.model,
    messages,
    stream,
    ...(declared.length > 0 && {
      tools: declared,
      tool_choice: toolChoice,
      ...(typeof parallel_tool_calls === 'boolean' && { parallel_tool_calls }),
    }),
    ...(stream && { stream_options: { include_usage: true } }),
    max_completion_tokens: request.max_output_tokens,
    temperature: request.temperature,
    top_p: request.top_p,
  }
  return { body, tools }
}

function messagesOf({ instructions, input }: Fields, tools: ChatTools): ChatMessage[] {
  const messages: ChatMessage[] = instructions ? [{ role: 'system', content: messageContentText(instructions) }] : []
  const items = typeof input === 'string' ? [{ role: 'user', content: input }] : input
  requireProtocol(Array.isArray(items), 'input that is neither text nor list')
  for (const item of items.map(fieldsOf)) {
    // Skipped without adding a message, so calls on either side of it still join.
    if (item.type === 'reasoning') continue
    if (item.type === 'function_call' || item.type === 'custom_tool_call') addCall(messages, chatCallOf(item, tools))
    else messages.push(messageOf(item))
  }
  return messages
}

/**
 * Consecutive calls share one assistant message. Two calls and then their results give one message
 * with two calls, followed by two tool messages. A call after a result starts a new message.
 */
function addCall(messages: ChatMessage[], call: object): void {
  const calls = messages.at(-1)?.tool_calls
  if (calls) calls.push(call)
  else messages.push({ role: 'assistant', content: null, tool_calls: [call] })
}

function chatCallOf(item: Fields, tools: ChatTools): object {
  requireProtocol(typeof item.call_id === 'string' && item.call_id, 'a call without an id')
  const custom = item.type === 'custom_tool_call'
  // Free text is wrapped to fit the schema declared for custom tools: ls becomes {"input":"ls"}.
  const input = custom ? JSON.stringify({ input: item.input }) : item.arguments
  return { id: item.call_id, type: 'function', function: { name: tools.nameOf(item, custom), arguments: input } }
}

/**
 * An item without a type counts as a message, as does the one made from plain text input.
 */
function messageOf({ type = 'message', role, content, call_id, output }: Fields): ChatMessage {
  if (type === 'function_call_output' || type === 'custom_tool_call_output') {
    requireProtocol(typeof call_id === 'string', 'a result without an id')
    return { role: 'tool', tool_call_id: call_id, content: messageContentText(output) }
  }
  requireProtocol(type === 'message' && matches(role, /^(user|assistant|system|developer)$/), 'an unknown input item')
  return { role: role === 'developer' ? 'system' : role, content: messageContentText(content) }
}

function messageContentText(content: unknown): string {
  if (typeof content === 'string') return content
  requireProtocol(Array.isArray(content), 'content that is neither text nor list')
  return content.map(fieldsOf).map(textOfPart).join('\n')
}

function textOfPart(part: Fields): string {
  // Another kind of part, such as an image, yields false here and is refused by the next check.
  const text = part.type === 'refusal' ? part.refusal : matches(part.type, /^(input_|output_)?text$/) && part.text
  requireProtocol(typeof text === 'string', 'a part that is no text')
  return text
}

function toolChoiceOf(choice: unknown, tools: ChatTools): unknown {
  // A plain choice such as "auto" goes through unchanged, and null becomes undefined so that it is
  // left out.
  if (!isRecord(choice)) return choice ?? undefined
  requireProtocol(choice.type === 'function' || choice.type === 'custom', 'an unknown tool choice')
  return { type: 'function', function: { name: tools.nameOf(choice, choice.type === 'custom') } }
}
