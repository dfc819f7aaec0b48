import * as v from 'valibot'
import { dropMisfits } from '../../lib/pure/drop-misfits.ts'

/** JSON reads `1e999` as infinity, and what is computed from that would show as "NaN". */
export const finiteNumber = v.pipe(v.number(), v.finite())

export async function checkedAnswer<Answer>(
  schema: v.GenericSchema<unknown, Answer>,
  request: Promise<unknown>,
): Promise<Answer> {
  return parseAnswer(schema, await request)
}

/** An answer of another shape fails with a sentence for the user, as one that isn't JSON has already. */
export function parseAnswer<Answer>(schema: v.GenericSchema<unknown, Answer>, answer: unknown): Answer {
  try {
    dropMisfits(schema, answer)
    return v.parse(schema, answer)
  } catch (error) {
    if (!v.isValiError(error)) throw error
    throw new Error('服务返回的内容无法识别，请稍后重试。', { cause: error })
  }
}
