/*
 * Wraps PageTurner and renders nothing when there is no page either way.
 */
import { PageTurner, type PageTurnerProps } from '../../ui/index.ts'

export function Pager(props: PageTurnerProps) {
  if (!props.hasPrevious && !props.hasNext) return null
  return (
    <div className="vrd-transfer-pager">
      <PageTurner {...props} />
    </div>
  )
}
