import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../class-names.ts'
import { Icon, type IconSource } from './icon.tsx'

interface EmptyStateProps extends ComponentProps<'section'> {
  icon?: IconSource
  heading: ReactNode
}

/** What will stand here, one sentence, and the one way to begin. */
export function EmptyState({ icon, heading, className, children, ...attributes }: EmptyStateProps) {
  return (
    <section className={classNames('vrd-empty', className)} {...attributes}>
      {icon && <Icon name={icon} />}
      <h2>{heading}</h2>
      {children}
    </section>
  )
}
