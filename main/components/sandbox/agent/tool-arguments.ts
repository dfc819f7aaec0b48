/*
 * Checks the arguments of a tool call against the tool's own definition before the tool runs:
 * their size, missing and unknown names, then the type and allowed values of each. It returns
 * nothing and throws at the first violation.
 */
import { fieldsOf, isIntegerBetween, isRecord, isTextBetween, lookUp } from '../../../../lib/pure/records.ts'
import { KiB } from '../../../../lib/pure/sizes.ts'
import { sandboxToolDefinitions } from '../../../agent/index.ts'

interface InputSchema {
  properties: Record<string, { type: 'string' | 'integer' | 'object'; enum?: unknown[] }>
  required: string[]
}

const typeChecks = {
  // Empty text passes, and integers start at 1. Objects are flat, with text as values.
  string: (value: unknown) => isTextBetween(value, 0, 4096),
  integer: (value: unknown) => isIntegerBetween(value, 1),
  object: (value: unknown) => isRecord(value) && Object.values(value).every(text => typeof text === 'string'),
}

/** Holds the arguments against the schema that the model was given. */
export function validateSandboxToolArguments(tool: string, args: unknown): void {
  const schema = sandboxToolDefinitions.find(({ name }) => name === tool)?.inputSchema as InputSchema | undefined
  if (!schema || !isRecord(args) || JSON.stringify(args).length > 128 * KiB) throw new Error('无效的沙盒工具参数。')
  // Only undefined is missing. A null counts as given and then has to pass the check of its type.
  const missing = schema.required.find(name => args[name] === undefined)
  if (missing) throw new Error(`缺少参数：${missing}`)
  for (const [name, value] of Object.entries(args)) {
    const property = lookUp(schema.properties, name)
    if (!property) throw new Error(`不允许的参数：${name}`)
    // Without an `enum` the comparison sees undefined, not false, and the value passes.
    if (!typeChecks[property.type](value) || property.enum?.includes(value) === false)
      throw new Error(`参数不合法：${name}`)
  }
  const { source, path, assetId, scope } = fieldsOf(args)
  // A rule across fields: 'local' needs `path`, and any other source needs both `assetId` and
  // `scope`. Tools without a source skip it.
  if (source && !(source === 'local' ? path : assetId && scope)) throw new Error('请选择明确的本地文件或 VL 资源。')
}
