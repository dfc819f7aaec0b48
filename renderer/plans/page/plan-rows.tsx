import { startTransition, useEffect, useRef, useState } from 'react'
import type { CloudPlan } from '../../../common/plans/index.ts'
import type { PlanFilter } from '../store/plan-filter.ts'
import { PlanRow, type PlanRowProps } from './plan-row.tsx'

interface PlanRowsProps extends Omit<PlanRowProps, 'plan'> {
  plans: readonly CloudPlan[]
  /** How many are drawn at a time. */
  step: number
  /** With another one, a list that has grown long starts short again. */
  filter: PlanFilter
}

/** Draws more as its end comes into view. A month of daily plans would otherwise be thousands of tiles. */
export function PlanRows({ plans, step, filter, ...row }: PlanRowsProps) {
  const [drawn, setDrawn] = useState({ filter, count: step })
  const count = drawn.filter === filter ? drawn.count : Math.min(drawn.count, 2 * step)
  const drawMore = () => startTransition(() => setDrawn({ filter, count: count + step }))
  return (
    <div className="vrd-plan-rows">
      {plans.slice(0, count).map(plan => (
        <PlanRow key={plan.id} plan={plan} {...row} />
      ))}
      {count < plans.length && <ListEnd key={count} onSeen={drawMore} />}
    </div>
  )
}

function ListEnd({ onSeen }: { onSeen: () => void }) {
  const end = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Ahead of the view, so that Tab finds the next row drawn when it leaves the last.
    const observer = new IntersectionObserver(entries => entries.some(entry => entry.isIntersecting) && onSeen(), {
      scrollMargin: '24px',
    })
    if (end.current) observer.observe(end.current)
    return () => observer.disconnect()
  }, [onSeen])
  return <div ref={end} />
}
