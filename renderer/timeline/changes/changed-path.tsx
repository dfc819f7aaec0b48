/*
 * Shows a path, or both ends of a move, relative to the project root, and keeps the full paths in
 * the tooltip.
 */
import { relativeToRoot } from '../../../common/files/index.ts'

interface ChangedPathProps {
  path: string
  movedTo?: string
  projectRoot?: string
}

export function ChangedPath({ path, movedTo, projectRoot }: ChangedPathProps) {
  const paths = movedTo ? [path, movedTo] : [path]
  return (
    <span className="vrd-patch-path" title={paths.join(' → ')}>
      {paths.map(full => relativeToRoot(full, projectRoot)).join(' → ')}
    </span>
  )
}
