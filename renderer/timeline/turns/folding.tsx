import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../../ui/index.ts'
import './folding.css'

/** What the user has opened or closed, as the host remembers it. A missing key leaves the part at its default. */
export interface Folding {
  expanded: Record<string, boolean>
  onExpanded: (key: string, open: boolean) => void
}

interface DisclosureProps extends Omit<ComponentProps<'details'>, 'onToggle'> {
  open: boolean
  onToggle: (open: boolean) => void
  summary: ReactNode
}

export function Disclosure({ open, onToggle, summary, className, children, ...attributes }: DisclosureProps) {
  return (
    <details
      className={classNames('vrd-disclosure', className)}
      open={open}
      // A jump to an item inside opens the element itself.
      onToggle={({ currentTarget }) => currentTarget.open !== open && onToggle(currentTarget.open)}
      {...attributes}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: A summary is a button already. */}
      <summary
        onClick={event => {
          // Left to the browser, it would open a frame before its contents are drawn.
          event.preventDefault()
          onToggle(!open)
        }}
      >
        {summary}
      </summary>
      {children}
    </details>
  )
}
