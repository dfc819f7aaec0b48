/*
 * Draws a full-width choice as one button, with the mark's span present even when empty and the
 * value's span only when there is a value. The caller's attributes come last and can override the
 * defaults, such as `type`.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../class-names.ts'

interface RowButtonProps extends Omit<ComponentProps<'button'>, 'value'> {
  mark?: ReactNode
  value?: ReactNode
  current?: boolean
}

/** A row that is chosen as a whole: mark, text, value. */
export function RowButton({ mark, value, current, className, children, ...attributes }: RowButtonProps) {
  return (
    <button
      type="button"
      className={classNames('vrd-row', className)}
      aria-current={current ? 'page' : undefined}
      {...attributes}
    >
      <span className="vrd-row-mark">{mark}</span>
      <span className="vrd-row-text">{children}</span>
      {value && <span className="vrd-row-value">{value}</span>}
    </button>
  )
}
