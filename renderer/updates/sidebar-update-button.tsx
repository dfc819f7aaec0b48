/*
 * Shows the sidebar's update button, with its tooltip, download progress and a way to retry. The
 * `update` prop goes into a store owned by this component, which adds what the prop can't tell: a
 * running request, its error and the version found earlier. `describeUpdateButton` joins the two
 * into what is drawn, or into nothing.
 */
import { CircleArrowUp, Download, LoaderCircle } from 'lucide-react'
import { useLayoutEffect } from 'react'
import type { UpdateState } from '../../common/updates/index.ts'
import { useOwnedStore, useStore } from '../base/index.ts'
import { Icon, RowButton, Tooltip, TooltipContent, TooltipTrigger } from '../ui/index.ts'
import { describeUpdateButton, UpdateButtonStore } from './update-button-store.ts'
import './update-button.css'

export function SidebarUpdateButton({ update, collapsed }: { update: UpdateState; collapsed: boolean }) {
  const store = useOwnedStore(() => new UpdateButtonStore(window.desktop))
  const own = useStore(store)
  // A layout effect, so that a change the store makes in answer to a new `update` is rendered
  // before the browser paints and no outdated error or version flashes up.
  useLayoutEffect(() => store.follow(update), [store, update])
  const shown = describeUpdateButton(update, own)
  // Stands below the hooks, as their number mustn't change when the button comes or goes.
  if (!shown) return null

  const { label, tooltip, percent, busy } = shown
  const restingIcon = update.phase === 'ready' ? CircleArrowUp : Download
  const button = (
    <RowButton
      mark={<Icon name={busy ? LoaderCircle : restingIcon} spin={busy} tone="brand" />}
      aria-label={label}
      title={tooltip}
      disabled={busy}
      onClick={() => store.press()}
    >
      {label}
    </RowButton>
  )
  // An error is there twice: on a button that retries, shortened when the sidebar is collapsed but
  // with its full text as the name, and in a hidden status that screen readers announce.
  return (
    <div className="vrd-update-button" lang="zh-CN">
      <Tooltip>
        <TooltipTrigger render={button} />
        <TooltipContent side="right">{tooltip}</TooltipContent>
      </Tooltip>
      {update.phase === 'downloading' && <progress aria-label="新版下载进度" max={100} value={percent} />}
      {own.error && (
        <>
          <button
            type="button"
            className="vrd-update-retry"
            aria-label={`${own.error}，点击重试`}
            onClick={() => store.press()}
          >
            {collapsed ? '重试' : own.error}
          </button>
          <span role="status" className="vrd-visually-hidden">
            {own.error}
          </span>
        </>
      )}
    </div>
  )
}
