/*
 * Maps the runtime's tools, with their namespaces and kinds, to flat function names, and finds the
 * tool again when an answer calls one. One instance serves one request and its answer. Declared
 * tools and names from the history share a table, but only declared ones are found for a call.
 */
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { requireProtocol } from './protocol-check.ts'

/**
 * Applies after namespaces are unpacked, so each tool inside one counts.
 */
const mostTools = 128

const customParameters = {
  type: 'object',
  properties: { input: { type: 'string', description: 'The complete input for this tool.' } },
  required: ['input'],
  additionalProperties: false,
}

export interface ResponsesTool {
  name: string
  namespace: string | undefined
  /** Takes free text rather than JSON. */
  custom: boolean
}

/** Chat Completions knows no namespaces, and allows a name 64 plain characters. */
function chatToolName({ name, namespace }: ResponsesTool): string {
  const joined = namespace ? `${namespace}__${name}` : name
  // Namespace "vrd" and name "search" give "vrd__search", which is short and plain enough to be
  // used as it is.
  if (/^[a-zA-Z0-9_-]{1,64}$/.test(joined)) return joined
  // The hash gives the same 37-character name for the same tool each time, so later requests agree
  // with earlier ones. The way back goes through the table, not the name.
  return `tool_${sha256Hex(JSON.stringify([namespace ?? null, name])).slice(0, 32)}`
}

/** The function names of one request, and the way back from them to the runtime's tools. */
export class ChatTools {
  private readonly names = new Map<string, ResponsesTool>()
  /** The history may name tools that are no longer offered. */
  private readonly allowed = new Set<string>()

  declare(entries: unknown): object[] {
    requireProtocol(Array.isArray(entries), 'tools that are no list')
    const tools = entries.map(fieldsOf).flatMap(entry => {
      const isNamespace = entry.type === 'namespace' && typeof entry.name === 'string'
      // A namespace without a list of tools goes to the single declaration, which refuses its
      // type.
      if (!isNamespace || !Array.isArray(entry.tools)) return [this.declareOne(entry, undefined)]
      return entry.tools.map(tool => this.declareOne(fieldsOf(tool), entry.name))
    })
    requireProtocol(tools.length <= mostTools, 'too many tools')
    return tools
  }

  nameOf({ name, namespace }: Record<string, unknown>, custom: boolean): string {
    requireProtocol(typeof name === 'string' && name, 'a tool without a name')
    // An empty namespace becomes undefined, so that it compares equal to a missing one.
    const tool = { name, namespace: (typeof namespace === 'string' && namespace) || undefined, custom }
    const chatName = chatToolName(tool)
    const known = this.names.get(chatName) ?? tool
    // Joining isn't unique: "a" with "b__c" and "a__b" with "c" both give "a__b__c". The second of
    // them throws, since an answer couldn't be traced to one tool. Naming the same tool again
    // passes.
    const isSame = known.name === name && known.namespace === tool.namespace && known.custom === custom
    requireProtocol(isSame, 'two tools with one function name')
    this.names.set(chatName, tool)
    return chatName
  }

  findDeclared(chatName: string): ResponsesTool | undefined {
    // A name known only from the history gives undefined, so the model can't call a tool that this
    // request didn't offer.
    return this.allowed.has(chatName) ? this.names.get(chatName) : undefined
  }

  private declareOne(tool: Record<string, unknown>, namespace: unknown): object {
    requireProtocol(tool.type === 'function' || tool.type === 'custom', 'an unknown kind of tool')
    const custom = tool.type === 'custom'
    const name = this.nameOf({ name: tool.name, namespace }, custom)
    this.allowed.add(name)
    // Chat functions take JSON, so a custom tool is offered with a single text field.
    const parameters = custom ? customParameters : tool.parameters
    return {
      type: 'function',
      function: { name, description: tool.description ?? '', parameters, strict: tool.strict ?? false },
    }
  }
}
