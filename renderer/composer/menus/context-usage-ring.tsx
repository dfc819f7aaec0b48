/*
 * Draws how full the context window is as a ring, with the figures in a card on hover.
 * `contextUsagePercent` decides whether the numbers can be used; if not, an empty ring and a short
 * notice take their place.
 */
import { useSettingsSwitch } from '../../base/index.ts'
import { FloatingMenu } from '../../ui/index.ts'
import { type ContextUsage, contextUsagePercent } from './context-usage.ts'
import './menus.css'

const circle = { cx: 12, cy: 12, r: 9 }
/**
 * About 2π · 9, the outline of the circle above, so it has to change with `r`.
 */
const circumference = 56.55

export function ContextUsageRing({ usage, stale }: { usage?: ContextUsage; stale?: boolean }) {
  const shown = useSettingsSwitch('showContextUsage')
  if (!shown) return null
  // At 0% this is still an object, so the ring is drawn; only missing or unusable usage gives the
  // empty one.
  const value = contextUsagePercent(usage, stale)
  const label = value ? `${value.stale ? '上次' : ''}上下文已用 ${value.percent}%` : '上下文用量暂不可用'

  return (
    <FloatingMenu
      label={label}
      activation="hover"
      placement="above"
      className="vrd-context-card"
      triggerClass="vrd-context-trigger"
      trigger={value ? <Ring label={label} percent={value.percent} stale={value.stale} /> : <EmptyRing />}
    >
      <small>上下文窗口</small>
      {value ? (
        <>
          <b>{value.stale ? '上次记录，等待更新' : `${value.percent}% 已用`}</b>
          <span>已用 {value.used.toLocaleString()} tokens</span>
          <span>上限 {value.window.toLocaleString()} tokens</span>
        </>
      ) : (
        <span>暂未取得上下文用量</span>
      )}
    </FloatingMenu>
  )
}

/**
 * The dash covers the used share: 25% is 14.14 of 56.55. The gap is a full turn long, so no second
 * dash begins, and the rotation starts the dash at the top.
 */
function Ring({ label, percent, stale }: { label: string; percent: number; stale: boolean }) {
  return (
    <svg
      className="vrd-context-ring"
      viewBox="0 0 24 24"
      data-stale={stale ? '' : undefined}
      role="progressbar"
      aria-label="上下文用量"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      aria-valuetext={label}
    >
      <circle {...circle} />
      <circle
        {...circle}
        strokeDasharray={`${percent * (circumference / 100)} ${circumference}`}
        transform="rotate(-90 12 12)"
      />
    </svg>
  )
}

function EmptyRing() {
  return (
    <svg className="vrd-context-ring" viewBox="0 0 24 24" aria-hidden="true">
      <circle {...circle} />
    </svg>
  )
}
