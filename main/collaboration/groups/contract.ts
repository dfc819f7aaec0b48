import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'

export const text = (maxLength = 4000) => v.pipe(v.string(), v.maxLength(maxLength))

export function prefixedId(prefix: 'group' | 'principal' | 'friendship' | 'message' | 'comment') {
  return v.pipe(v.string(), v.regex(new RegExp(`^${prefix}_[0-9a-f]{32}$`)))
}

/** The service, a caller and the drafts file are all refused with the same words. */
export function conforming<Schema extends v.GenericSchema>(schema: Schema, value: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, value)
  if (!result.success) throw new DesktopError('COLLABORATION_CONTRACT', '协作数据格式无法识别，请刷新后重试。')
  return result.output
}

/** Unlike a schema's objects, it refuses a list. */
export const record = v.custom<Record<string, unknown>>(isRecord)
