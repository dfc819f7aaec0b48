/*
 * Shows a remaining percentage as a progress bar, coloured by how little is left.
 */
import './quota.css'

const warningBelowPercent = 40
const tones = { depleted: 'danger', warning: 'warning', normal: undefined }

export function QuotaBar({ percent, label }: { percent: number; label: string }) {
  const state = stateOf(percent)
  return (
    <progress
      className="vrd-quota-bar"
      value={percent}
      max={100}
      aria-label={label}
      data-state={state}
      data-tone={tones[state]}
    />
  )
}

/**
 * With the limit at 40, a value of 39.9 is a warning and 40 is normal; zero and below count as
 * depleted.
 */
function stateOf(percent: number): keyof typeof tones {
  if (percent <= 0) return 'depleted'
  return percent < warningBelowPercent ? 'warning' : 'normal'
}
