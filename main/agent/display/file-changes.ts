import * as v from 'valibot'
import type { FileChangeSet } from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import { maxItemTextLength, maxPathLength } from './item-text.ts'

const maxChanges = 100
const maxLines = 10_000

const path = v.pipe(v.string(), v.maxLength(maxPathLength))
const changeSchema = v.object({
  path,
  kind: v.variant('type', [
    v.object({ type: v.picklist(['add', 'delete']) }),
    v.object({ type: v.literal('update'), move_path: v.nullish(path, null) }),
  ]),
  diff: v.string(),
})

/** As much of a patch as can be shown. */
export function truncateFileChanges(value: unknown): FileChangeSet {
  if (!Array.isArray(value)) return { changes: [], truncated: true }
  const changes: FileChange[] = []
  const left = { characters: maxItemTextLength, lines: maxLines }
  let isShortened = false
  for (const entry of value) {
    if (changes.length === maxChanges || left.characters === 0 || left.lines === 0) break
    const { success, output: change } = v.safeParse(changeSchema, entry)
    if (!success) continue
    const lines = change.diff.slice(0, left.characters).split('\n', left.lines)
    const diff = lines.join('\n')
    left.characters -= diff.length
    left.lines -= lines.length
    isShortened ||= diff.length < change.diff.length
    changes.push({ ...change, diff })
  }
  return isShortened || changes.length < value.length ? { changes, truncated: true } : { changes }
}
