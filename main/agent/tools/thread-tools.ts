import type { DynamicFunction, DynamicTool } from '../../../common/runtime/index.ts'
import { browserOperatingInstructions } from './browser/browser-instructions.ts'
import { browserToolDefinitions } from './browser/browser-tool-schemas.ts'
import { cloudDriveToolDefinitions } from './cloud-drive/definitions.ts'
import { deliverablesToolDefinition } from './deliverables/definition.ts'
import { localPlanToolDefinitions } from './local-plans/definitions.ts'
import { sandboxToolDefinitions } from './sandbox/definitions.ts'
import { summaryToolDefinition } from './subagent-summary/definition.ts'
import { toolNamespace } from './tool-definition.ts'
import { webToolDefinitions } from './web/definitions.ts'

/** The families that a new thread gets. It keeps them for life. */
export interface OfferedTools {
  subagentSummary?: boolean
  sandbox?: boolean
  /** The whole table, or the names of those that are offered. */
  browser?: 'all' | readonly string[]
  cloudDrive?: boolean
  localPlans?: boolean
  webSearch?: boolean
}

/** The `dynamicTools` of `thread/start`. */
export function dynamicToolsFor({ browser, ...offered }: OfferedTools): DynamicTool[] {
  return [
    deliverablesToolDefinition,
    ...(offered.subagentSummary ? [summaryToolDefinition] : []),
    ...(offered.sandbox ? sandboxToolDefinitions : []),
    ...wrapToolNamespace([
      ...browserToolDefinitions.filter(({ name }) => browser === 'all' || browser?.includes(name)),
      ...(offered.cloudDrive ? cloudDriveToolDefinitions : []),
      ...(offered.localPlans ? localPlanToolDefinitions : []),
      ...(offered.webSearch ? webToolDefinitions : []),
    ]),
  ]
}

/** The model loads these tools only when it looks for them, which keeps its requests small. */
function wrapToolNamespace(definitions: DynamicFunction[]): DynamicTool[] {
  if (definitions.length === 0) return []
  const tools = definitions.map(({ description, ...definition }) => ({
    ...definition,
    deferLoading: true,
    description: definition.name === 'browser_tabs' ? `${description} ${browserOperatingInstructions}` : description,
  }))
  const description =
    'Virelo web search, browser, cloud drive and plan tools. Discover only the operations needed for the current task.'
  return [{ type: 'namespace', name: toolNamespace, description, tools }]
}
