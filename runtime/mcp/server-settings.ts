import * as v from 'valibot'
import { isRecord } from '../../lib/pure/records.ts'
import type { Log } from '../extension.ts'

const seconds = v.pipe(v.number(), v.gtValue(0))

const common = {
  enabled: v.optional(v.boolean(), true),
  required: v.optional(v.boolean(), false),
  root_only: v.optional(v.boolean(), false),
  host_approval: v.optional(v.boolean(), false),
  startup_timeout_sec: v.optional(seconds, 15),
  tool_timeout_sec: v.optional(seconds, 60),
  enabled_tools: v.optional(v.array(v.string())),
}

const serverSchema = v.union([
  v.object({
    ...common,
    command: v.string(),
    args: v.optional(v.array(v.string()), () => []),
    cwd: v.optional(v.string()),
    /** With this the server runs in the sandbox, and can write only there and among the temporary files. */
    writable_folder: v.optional(v.string()),
  }),
  v.object({ ...common, url: v.pipe(v.string(), v.url()) }),
])

export type ServerSettings = v.InferOutput<typeof serverSchema> & { name: string }

/** The enabled servers of the `mcp_servers` table. One that is malformed is logged and left out. */
export function readServerSettings(table: unknown, log: Log): ServerSettings[] {
  return Object.entries(isRecord(table) ? table : {}).flatMap(([name, entry]) => {
    const result = v.safeParse(serverSchema, entry)
    if (!result.success) log('mcp-settings-invalid', { server: name })
    return result.success && result.output.enabled ? { ...result.output, name } : []
  })
}
