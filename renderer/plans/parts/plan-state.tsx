/*
 * Shows a state as a short label and names its tone for the styles.
 */
import { planStateLabel } from '../../../common/plans/index.ts'
import type { Tone } from '../../ui/index.ts'

/**
 * States without an entry, such as draft or paused, get no data-tone attribute at all.
 */
const tones = new Map<string, Tone>([
  ['dispatching', 'brand'],
  ['running', 'brand'],
  ['waiting_input', 'warning'],
  ['waiting_result', 'warning'],
  ['done', 'success'],
  ['success', 'success'],
  ['failed', 'danger'],
])

export function PlanState({ state, label = planStateLabel(state) }: { state: string; label?: string }) {
  return (
    <span className="vrd-plan-state" data-tone={tones.get(state)}>
      {label}
    </span>
  )
}
