import { commandsExtension } from './commands/commands-extension.ts'
import type { Extension, ExtensionHost } from './extension.ts'
import { mcpExtension } from './mcp/mcp-extension.ts'
import { MemoryExtension } from './memory/memory-extension.ts'
import { patchTool } from './patches/patch-tool.ts'
import { Sandbox } from './sandbox/sandbox.ts'
import { skillsExtension } from './skills/skills-extension.ts'
import { viewImageTool } from './tools/view-image.ts'

/** Their tools and instructions reach the model in this order. Making one must cost nothing: requests wait for it. */
export function createExtensions(host: ExtensionHost): Extension[] {
  const sandbox = new Sandbox(host)
  return [
    commandsExtension(sandbox),
    { tools: turn => [patchTool(sandbox, turn)] },
    { tools: ({ model }) => (model.takesImages ? [viewImageTool(sandbox)] : []) },
    mcpExtension(host, sandbox),
    skillsExtension(host),
    new MemoryExtension(host),
  ]
}
