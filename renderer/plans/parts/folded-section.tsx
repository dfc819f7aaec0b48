/*
 * The browser does the folding. Attributes from the caller come last, so a className given there
 * replaces the one here.
 */
import type { ComponentProps } from 'react'
import { Icon } from '../../ui/index.ts'

export function FoldedSection({ summary, children, ...attributes }: ComponentProps<'details'> & { summary: string }) {
  return (
    <details className="vrd-plan-fold" {...attributes}>
      <summary>
        <Icon name="ChevronRight" size={14} />
        {summary}
      </summary>
      <div>{children}</div>
    </details>
  )
}
