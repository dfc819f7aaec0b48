/*
 * Checks a drive tool's raw arguments and returns them with the tool's name, so that the caller
 * can tell by `tool` which arguments it has. The order is fixed: known tool and record, size,
 * schema, then defaults.
 */
import { isRecord } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { checkToolArguments, cloudDriveToolDefinitions } from '../../agent/index.ts'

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

/**
 * These limits are required here because the defaults fill in the ones that the model leaves out.
 */
export interface MaterializeArguments extends ReadArguments {
  depth: number
  file_count: number
  total_bytes: number
}

type DriveToolCall =
  | { tool: 'vrd_cloud_drive_list'; args: ListArguments }
  | { tool: 'vrd_cloud_drive_read'; args: ReadArguments }
  | { tool: 'vrd_cloud_drive_materialize'; args: MaterializeArguments }

const longestArguments = 32_768

/**
 * The list tool has no entry, and spreading undefined adds nothing.
 */
const defaults: Record<string, object> = {
  vrd_cloud_drive_read: { purpose: 'read' },
  vrd_cloud_drive_materialize: { purpose: 'read', depth: 3, file_count: 50, total_bytes: 200 * MiB },
}

/** Checks the arguments against the very schema that the model was given, and fills in the defaults. */
export function validateCloudDriveToolArgs(tool: string, args: unknown): DriveToolCall {
  const definition = cloudDriveToolDefinitions.find(({ name }) => name === tool)
  if (!definition || !isRecord(args)) throw new Error('无效的云盘工具参数。')
  // Length is measured on the JSON text and comes first, so the schema check never walks a huge
  // value.
  if (JSON.stringify(args).length > longestArguments) throw new Error('云盘工具参数过大。')
  checkToolArguments(definition, args)
  // Given arguments are spread last and win: `{ depth: 1 }` keeps its 1 and gets 50 files. The
  // defaults are added after the check, so they must fit the schema by themselves. The cast rests
  // on that check.
  return { tool, args: { ...defaults[tool], ...args } } as DriveToolCall
}
