import { startTransition, useEffect, useRef, useState } from 'react'
import type { CloudPlan } from '../../../common/plans/index.ts'
import { PlanRow, type PlanRowProps } from './plan-row.tsx'

interface PlanRowsProps extends Omit<PlanRowProps, 'plan'> {
  plans: readonly CloudPlan[]
  /** How many are drawn at a time: somewhat more than can be seen. */
  step: number
}

/** Draws more as its end comes into view. A month of daily plans would otherwise be thousands of tiles. */
export function PlanRows({ plans, step, ...row }: PlanRowsProps) {
  const [count, setCount] = useState(step)
  return (
    <div className="vrd-plan-rows" data-shape={row.shape}>
      {plans.slice(0, count).map(plan => (
        <PlanRow key={plan.id} plan={plan} {...row} />
      ))}
      {count < plans.length && <ListEnd key={count} onSeen={() => startTransition(() => setCount(count + step))} />}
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
