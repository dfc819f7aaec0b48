/*
 * Draws a button that asks its parent to refresh the project list, and is disabled and spinning
 * for as long as the parent says that this goes on.
 */
import { Icon, IconButton } from '../ui/index.ts'

const label = '刷新项目列表'
const progress = '正在刷新项目列表…'

export function CloudRefreshButton({ refreshing, onRefresh }: { refreshing: boolean; onRefresh: () => void }) {
  // The live region stays mounted while empty, so that screen readers notice the text when it
  // appears.
  return (
    <>
      <IconButton
        label={label}
        title={refreshing ? progress : label}
        aria-busy={refreshing}
        disabled={refreshing}
        onClick={onRefresh}
      >
        <Icon name="RefreshCw" size={14} spin={refreshing} />
      </IconButton>
      <span className="vrd-visually-hidden" aria-live="polite">
        {refreshing && progress}
      </span>
    </>
  )
}
