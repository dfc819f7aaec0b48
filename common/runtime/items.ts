/*
 * Describes what a turn is made of, from the user's input to tool calls and agent activity. Just
 * `inputPartSchema` exists at run time, and `params.ts` builds its input lists from it; the rest
 * is types. `ItemFields` is the table to edit: `ItemType` takes its keys and `RuntimeItem` turns
 * each entry into one member of a union, so a new key reaches both at once.
 */
import * as v from 'valibot'
import type { ContentItem } from './dynamic-tools.ts'

// Loose, because the client parses its own parts back from the history.
export const inputPartSchema = v.variant('type', [
  v.looseObject({ type: v.literal('text'), text: v.string() }),
  v.looseObject({ type: v.literal('localImage'), path: v.string() }),
])
/**
 * `text_elements` is not named in the schema, but a loose object keeps unknown keys, so it comes
 * through parsing unchecked. Code that reads it must test its form first.
 */
export type InputPart = { type: 'text'; text: string; text_elements?: unknown[] } | { type: 'localImage'; path: string }

export type ItemStatus = 'inProgress' | 'completed' | 'failed' | 'declined' | 'interrupted'

export interface FileChange {
  path: string
  kind: { type: 'add' | 'delete' | 'update'; move_path?: string | null }
  diff: string
}

export interface McpToolResult {
  content: unknown[]
  isError?: boolean
  structuredContent?: unknown
}

export interface AsyncQuestion {
  title: string
  options?: string[]
  secret?: boolean
}

export interface WebSearchAction {
  type: 'search' | 'openPage' | 'findInPage'
  query?: string
  queries?: string[]
  url?: string
  pattern?: string
}

export type CollabTool =
  | 'spawnAgent'
  | 'sendInput'
  | 'sendMessage'
  | 'followupTask'
  | 'wait'
  | 'listAgents'
  | 'interruptAgent'
  | 'closeAgent'
  | 'resumeAgent'

export interface AgentState {
  status: 'pendingInit' | 'running' | 'completed' | 'interrupted' | 'errored'
  message: string | null
}

/** What each type of item holds beside its id, type and status. */
export interface ItemFields {
  userMessage: { clientId: string | null; content: InputPart[] }
  agentMessage: {
    text: string
    phase: 'commentary' | 'final_answer' | null
    delivery?: 'async'
    questions?: AsyncQuestion[]
  }
  reasoning: { summary: string[]; content: string[] }
  plan: { text: string }
  /**
   * A null exit code is not the same as 0, yet both are falsy, so a test for success has to
   * compare with 0 itself.
   */
  commandExecution: { command: string; cwd: string; aggregatedOutput: string; exitCode: number | null }
  fileChange: { changes: FileChange[] }
  mcpToolCall: {
    server: string
    tool: string
    arguments: unknown
    result: McpToolResult | null
    error: { message: string } | null
  }
  dynamicToolCall: {
    tool: string
    namespace?: string
    arguments: unknown
    /**
     * Nullable here, as is `success`, while a `DynamicToolResult` always has both; null therefore
     * has to be told apart from an empty list or from false.
     */
    contentItems: ContentItem[] | null
    success: boolean | null
  }
  webSearch: { query: string; action?: WebSearchAction; results?: unknown[] }
  imageView: { path: string; show: boolean }
  collabAgentToolCall: {
    tool: CollabTool
    prompt: string | null
    arguments: unknown
    result: unknown
    senderThreadId: string
    receiverThreadIds: string[]
    agentsStates: Record<string, AgentState>
    model: string | null
    reasoningEffort: string | null
  }
  subAgentActivity: {
    agentThreadId: string
    agentPath: string
    kind: 'started' | 'interacted' | 'interrupted' | 'completed'
  }
  /**
   * Adds no fields, so such an item has just its id, type and status.
   */
  contextCompaction: Record<never, never>
}

export type ItemType = keyof ItemFields

/** Ids are UUIDs of version 7, so an item's time can be read from its id. */
export type RuntimeItem<Type extends ItemType = ItemType> = {
  /**
   * Mapping over the types and then indexing by them gives a union, not one merged object:
   * `RuntimeItem<'plan'>` has `text`, and a check of `type` narrows the full union in the same
   * way.
   */
  [Each in Type]: { id: string; type: Each; status: ItemStatus } & ItemFields[Each]
}[Type]
