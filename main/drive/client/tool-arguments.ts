import { fieldsOf, isIntegerBetween, isRecord, isTextBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { cloudDriveToolDefinitions } from '../../agent/index.ts'

export interface ListArguments {
  parent_id?: string
  scope?: 'owned' | 'shared' | 'all'
  kind?: 'file' | 'folder'
  query?: string
  cursor?: string
}

export interface ContentArguments {
  agent_run_id: string
  purpose: string
  version_id?: string
}

interface ReadArguments extends ContentArguments {
  node_id: string
}

export interface MaterializeArguments extends ReadArguments {
  depth: number
  file_count: number
  total_bytes: number
}

type DriveToolCall =
  | { tool: 'vrd_cloud_drive_list'; args: ListArguments }
  | { tool: 'vrd_cloud_drive_read'; args: ReadArguments }
  | { tool: 'vrd_cloud_drive_materialize'; args: MaterializeArguments }

interface PropertySchema {
  type: 'string' | 'integer'
  enum?: unknown[]
  maxLength?: number
  minimum?: number
  maximum?: number
}

const longestArguments = 32_768

const defaults: Record<string, object> = {
  vrd_cloud_drive_read: { purpose: 'read' },
  vrd_cloud_drive_materialize: { purpose: 'read', depth: 3, file_count: 50, total_bytes: 200 * MiB },
}

/** Checks the arguments against the very schema that the model was given, and fills in the defaults. */
export function validateCloudDriveToolArgs(tool: string, args: unknown): DriveToolCall {
  const definition = cloudDriveToolDefinitions.find(({ name }) => name === tool)
  if (!definition || !isRecord(args)) throw new Error('无效的云盘工具参数。')
  if (JSON.stringify(args).length > longestArguments) throw new Error('云盘工具参数过大。')
  const schema = fieldsOf(definition.inputSchema) as { properties: Record<string, PropertySchema>; required: string[] }
  const missing = schema.required.find(field => !Object.hasOwn(args, field))
  if (missing) throw new Error(`缺少参数：${missing}`)
  const properties = new Map(Object.entries(schema.properties))
  for (const [field, value] of Object.entries(args)) {
    const property = properties.get(field)
    if (!property) throw new Error(`不允许的参数：${field}`)
    if (!fits(value, property)) throw new Error(`参数不合法：${field}`)
  }
  return { tool, args: { ...defaults[tool], ...args } } as DriveToolCall
}

function fits(
  value: unknown,
  { type, enum: choices, maxLength = 4096, minimum = 0, maximum }: PropertySchema,
): boolean {
  if (choices) return choices.includes(value)
  if (type === 'integer') return isIntegerBetween(value, minimum, maximum)
  return isTextBetween(value, 1, maxLength) && !value.includes('\0')
}
