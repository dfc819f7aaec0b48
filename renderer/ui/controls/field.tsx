import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from '../class-names.ts'
import { Icon } from '../display/icon.tsx'

/** Bound to the control it wraps, or to the one that `htmlFor` names. */
export function Label(attributes: ComponentProps<'label'>) {
  // biome-ignore lint/a11y/noLabelWithoutControl: the caller gives the control or its id.
  return <label data-slot="label" {...attributes} />
}

export function InlineError({ className, children, ...attributes }: ComponentProps<'p'>) {
  return (
    <p role="alert" className={classNames('vrd-inline-error', className)} {...attributes}>
      <Icon name="CircleAlert" size={14} />
      {children}
    </p>
  )
}

interface FieldProps extends Omit<ComponentProps<'div'>, 'children'> {
  label: ReactNode
  help?: ReactNode
  error?: string
  /** Draws the control with the attributes that tie it to caption, help and error. */
  children: (control: { id: string; 'aria-describedby'?: string; 'aria-invalid'?: true }) => ReactNode
}

/** A control with its caption above, and its help or its error below. */
export function Field({ label, help, error, className, children, ...attributes }: FieldProps) {
  const id = useId()
  const noteId = error || help ? `${id}-note` : undefined
  return (
    <div className={classNames('vrd-field', className)} {...attributes}>
      <Label htmlFor={id}>{label}</Label>
      {children({ id, 'aria-describedby': noteId, 'aria-invalid': error ? true : undefined })}
      {error ? <InlineError id={noteId}>{error}</InlineError> : help && <small id={noteId}>{help}</small>}
    </div>
  )
}
