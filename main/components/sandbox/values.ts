import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'

// What every value from the service or from a caller is held to.

export const sandboxId = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
export const artifactId = v.pipe(v.string(), v.regex(/^[\w-]{1,128}(:[\w-]{1,32})?$/))
export const ledgerMarker = v.pipe(v.string(), v.regex(/^vrd-[a-f0-9-]{36}$/))
export const record = v.custom<Record<string, unknown>>(isRecord)
export const boundedText = (longest = 500) => v.pipe(v.string(), v.maxLength(longest))
export const listOf = <Item extends v.GenericSchema>(item: Item) => v.pipe(v.array(item), v.maxLength(20_000))

export function contractFailure(): DesktopError {
  return new DesktopError('SANDBOX_CONTRACT', '沙盒数据或输入不符合当前接口，请刷新后重试。')
}

export function parse<Output>(schema: v.GenericSchema<unknown, Output>, value: unknown): Output {
  const result = v.safeParse(schema, value, { abortEarly: true })
  if (!result.success) throw contractFailure()
  return result.output
}
