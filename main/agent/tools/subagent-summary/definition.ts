/*
 * Declares the tool with which a root agent reads the results of its child threads page by page.
 */
import { defineTool, integer } from '../tool-definition.ts'

/**
 * No list of required fields is passed, so a call with `{}` fits the schema. `serveToolCall` finds
 * the serving function by this name.
 */
export const summaryToolDefinition = defineTool(
  'get_subagent_summary',
  'Root agent only. Read verified child results and file changes for the current root turn. Read every page before finalizing; incomplete results are not absence of work. File readability is not content verification. Use file detail pages to inspect long diffs.',
  {
    threadId: { type: 'string', description: 'Optional child thread filter.' },
    cursor: { type: 'string' },
    limit: integer(1, 50),
    file: { type: 'string', description: 'Optional normalized path for paged operation and diff detail.' },
    childTurnId: {
      type: 'string',
      description: 'Optional child turn for complete conclusion, scope and deliverable details.',
    },
    diffOffset: { type: 'integer', minimum: 0, description: 'Character offset for file or child detail pages.' },
  },
)
