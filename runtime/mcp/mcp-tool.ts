/*
 * Turns a tool of an MCP server into a tool that the model can call. `mcpTool` gives it a name and
 * a schema; a run starts an item, asks for approval where the server's settings want it, and
 * passes the call on. The answer then splits in two: `outputOf` makes the text and images for the
 * model, `storedResultOf` what the item keeps.
 */
import * as v from 'valibot'
import type { McpToolResult } from '../../common/runtime/index.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { KiB, MiB } from '../../lib/pure/sizes.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import { sha256Hex } from '../../lib/sha256.ts'
import { readArguments } from '../tools/arguments.ts'
import type { Tool, ToolContext, ToolOutput } from '../tools/tool.ts'
import { ClientRefusal } from '../wire/client-refusal.ts'
import type { RemoteResult, RemoteTool } from './connection.ts'
import type { ToolServer } from './tool-server.ts'

const nameLimit = 64
/** Keeps the item's message well below what the client can read. */
const storedResultLimitBytes = 5 * MiB
/**
 * Counted in UTF-16 units, not bytes. As JSON a unit takes at most 6 bytes, so the kept text stays
 * within 1.5 MiB.
 */
const storedTextLimit = 256 * KiB

const notApproved = 'The call was not approved, so it was not made. Do not reach the same end in another way.'

// Taken as it is, not copied: the client compares it with the approval as JSON text.
const inputSchema = v.nullish(v.custom<Record<string, unknown>>(isRecord, 'Expected an object'), () => ({}))

export function mcpTool(server: ToolServer, remote: RemoteTool): Tool {
  return {
    name: modelNameOf(server.settings.name, remote.name),
    description: remote.description ?? remote.title ?? remote.name,
    parameters: { properties: {}, ...remote.inputSchema },
    run: (input, context) => call(server, remote.name, readArguments(inputSchema, input), context),
  }
}

/** Model services take only short, plain names. A digest keeps those apart that had to be changed. */
export function modelNameOf(server: string, tool: string): string {
  const name = `mcp__${server}__${tool}`
  // One underscore for each refused UTF-16 unit, so `a.b` and `a/b` both become `a_b`.
  const plain = name.replace(/[^\w-]/g, '_')
  if (plain === name && name.length <= nameLimit) return name
  // The digest is of the name before its replacement, or `a.b` and `a/b` would still collide.
  const prefix = `mcp__${sha256Hex(name).slice(0, 8)}__`
  // The prefix has 5 + 8 + 2 = 15 characters, so `slice(-49)` keeps the last 49 of the rest and
  // the whole stays within 64. The end survives because it holds the tool's name.
  return prefix + plain.slice('mcp__'.length).slice(prefix.length - nameLimit)
}

async function call(
  server: ToolServer,
  tool: string,
  input: Record<string, unknown>,
  context: ToolContext,
): Promise<ToolOutput> {
  const { name, host_approval } = server.settings
  // Started before the approval is asked for, since the question carries the item's id.
  const item = context.startItem('mcpToolCall', { server: name, tool, arguments: input, result: null, error: null })
  try {
    if (host_approval) {
      await requireApproval(context, name, { tool_name: tool, tool_params: input, tool_call_id: item.id })
    }
    const result = await server.call(tool, input, context.signal)
    const output = outputOf(result)
    // An error that the tool itself reports marks the item as failed, but is still returned as
    // output for the model to read.
    item.complete(result.isError ? 'failed' : 'completed', { result: storedResultOf(result, output.text) })
    return output
  } catch (error) {
    // After an interrupt the item is not marked as failed here; it ends up as `interrupted`.
    if (!context.signal.aborted) item.complete('failed', { error: { message: messageOf(error) } })
    throw error
  }
}

async function requireApproval(
  context: ToolContext,
  serverName: string,
  call: { tool_name: string; tool_params: unknown; tool_call_id: string },
): Promise<void> {
  const question = {
    serverName,
    // The user reads this, so it shows what would be sent.
    message: `${call.tool_name}\n${JSON.stringify(call.tool_params, null, 2)}`,
    _meta: { divur_approval_kind: 'mcp_tool_call' as const, ...call },
  }
  const answer = await context.ask('mcpServer/elicitation/request', question, 'waitingOnApproval').catch(error => {
    // A plain refusal leaves `answer` undefined and so counts as not approved. Other errors, and a
    // refusal that needs the parent, pass through unchanged.
    if (!(error instanceof ClientRefusal) || error.needsParent) throw error
  })
  if (!isRecord(answer) || answer.action !== 'accept') throw new Error(notApproved)
}

function outputOf({ content, structuredContent, isError }: RemoteResult): ToolOutput {
  const texts = content.flatMap(part => (part.type === 'image' ? [] : textOf(part)))
  // Used only when there is no content at all, so that nothing is said twice.
  if (content.length === 0 && structuredContent) texts.push(JSON.stringify(structuredContent))
  return {
    text: [...(isError ? ['The tool reported an error.'] : []), ...texts].join('\n') || '(no text)',
    images: content.flatMap(part => (part.type === 'image' ? `data:${part.mimeType};base64,${part.data}` : [])),
  }
}

function textOf(part: RemoteResult['content'][number]): string {
  if (part.type === 'text') return part.text
  if (part.type === 'resource_link') return `${part.name}: ${part.uri}`
  if (part.type === 'resource' && 'text' in part.resource) return part.resource.text
  return `[${part.type} content, which cannot be shown]`
}

function storedResultOf({ content, isError, structuredContent }: RemoteResult, text: string): McpToolResult {
  const whole = { content, isError, structuredContent }
  if (Buffer.byteLength(JSON.stringify(whole)) <= storedResultLimitBytes) return whole
  // Pictures and structured content are dropped here; the model has the full output all the same.
  return { content: [{ type: 'text', text: `${text.slice(0, storedTextLimit)}\n[too large to keep whole]` }], isError }
}
