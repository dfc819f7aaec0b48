import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from '../class-names.ts'
import { InlineError } from '../controls/field.tsx'

export function Section({
  heading,
  className,
  children,
  ...attributes
}: ComponentProps<'section'> & { heading: string }) {
  const headingId = useId()
  return (
    <section className={classNames('vrd-section', className)} aria-labelledby={headingId} {...attributes}>
      <h2 id={headingId}>{heading}</h2>
      {children}
    </section>
  )
}

interface SettingRowProps extends ComponentProps<'div'> {
  label: ReactNode
  note?: ReactNode
  error?: ReactNode
}

/** What it is at the left; its value or control, one element with a name of its own, at the right. */
export function SettingRow({ label, note, error, className, children, ...attributes }: SettingRowProps) {
  return (
    <div className={classNames('vrd-setting', className)} {...attributes}>
      <div>
        <span>{label}</span>
        {note && <small>{note}</small>}
      </div>
      {children}
      {error && <InlineError>{error}</InlineError>}
    </div>
  )
}
