import * as v from 'valibot'
import { lenient } from '../../../lib/pure/lenient.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { valueOrThrow } from '../../base/index.ts'

const key = 'collaboration-expressions'

const prefsSchema = v.object({
  /** Emoji and sticker ids, newest first. */
  recent: lenient(v.array(v.string())),
  tab: lenient(v.picklist(['emoji', 'vl'])),
  /** The service's last word on which stickers are available. */
  catalog: lenient(v.object({ at: v.number(), etag: v.optional(v.string()), ids: v.array(v.string()) })),
})

export type ExpressionPrefs = v.InferOutput<typeof prefsSchema>
export type ExpressionTab = NonNullable<ExpressionPrefs['tab']>

/** One for the window: the picker and every send change the same record. */
const queue = new SerialQueue()

/** Without `update` it only reads. */
export function updateExpressionPrefs(
  revision: number,
  update?: (prefs: ExpressionPrefs) => ExpressionPrefs,
): Promise<ExpressionPrefs> {
  return queue.run(async () => {
    const stored = valueOrThrow(await window.desktop.businessDraft({ kind: 'read', key, revision }))
    const prefs = v.parse(prefsSchema, fieldsOf(stored))
    if (!update) return prefs
    const value = update(prefs)
    valueOrThrow(await window.desktop.businessDraft({ kind: 'write', key, revision, value }))
    return value
  })
}
