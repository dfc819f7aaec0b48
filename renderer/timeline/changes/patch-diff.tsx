import { memo } from 'react'
import type { FileChange } from '../../../common/runtime/index.ts'
import './patch.css'

export const PatchDiff = memo(function PatchDiff({ change: { path, kind, diff } }: { change: FileChange }) {
  // The line break that ends the last line doesn't begin another.
  const lines = diff ? diff.replace(/\n$/, '').split('\n') : []
  return (
    // biome-ignore lint/a11y/useSemanticElements: It has to stay preformatted, and needs a role to carry its name.
    <pre className="vrd-patch-diff" role="group" aria-label={`${path} 差异`}>
      {lines.map((line, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: Lines have nothing but their place.
        <span key={position} className={`vrd-patch-line vrd-patch-line-${lineKind(line, kind)}`}>
          {line || ' '}
        </span>
      ))}
      {lines.length === 0 && <small>未提供差异内容。</small>}
    </pre>
  )
})

/** The diff of a new or deleted file is its plain content. */
function lineKind(line: string, { type }: FileChange['kind']) {
  if (type === 'add' || type === 'delete') return type
  if (/^\+(?!\+\+)/.test(line)) return 'add'
  if (/^-(?!--)/.test(line)) return 'delete'
  return line.startsWith('@@') ? 'hunk' : 'context'
}
