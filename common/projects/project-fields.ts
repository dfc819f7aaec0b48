import * as v from 'valibot'
import { integerFrom } from '../../lib/pure/integer-from.ts'
import { isRecord } from '../../lib/pure/records.ts'

export const countSchema = integerFrom(0)

/** The id of a project, a session or a computer. It may become a segment of a path. */
export const nameTextSchema = v.pipe(v.string(), v.regex(/^[^\x00-\x1f/\\]{1,200}$/))

export const projectNameSchema = v.pipe(
  v.string(),
  v.regex(/^[^\x00-\x1f]*$/),
  v.check(name => name.trim().length > 0 && name.trim().length <= 100),
)

/** May hold tabs and line breaks, but no other control character. */
export const projectDescriptionSchema = v.pipe(v.string(), v.regex(/^[^\x00-\x08\x0b\x0c\x0e-\x1f]{0,2000}$/))

const maxRecordEntries = 2000

/** A plain object with as many entries as a sidebar can sensibly have. */
export function boundedRecord<Value>(key: v.GenericSchema<string>, value: v.GenericSchema<Value>) {
  return v.pipe(v.custom<Record<string, Value>>(isRecord), v.maxEntries(maxRecordEntries), v.record(key, value))
}

/** Sets an entry of such a record. The oldest ones give way, since a record that is too long could never be saved. */
export function withNewestEntry<Value>(
  record: Record<string, Value>,
  key: string,
  value: Value,
): Record<string, Value> {
  const others = Object.entries(record).filter(([otherKey]) => otherKey !== key)
  return Object.fromEntries([...others, [key, value]].slice(-maxRecordEntries))
}
