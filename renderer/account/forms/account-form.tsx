import { type ComponentProps, useEffect, useRef } from 'react'
import { classNames } from '../../ui/index.ts'
import './forms.css'

interface AccountFormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  /** While this holds the controls are disabled, which takes the focus from them. It comes back afterwards. */
  busy: boolean
  onSubmit: () => void
}

export function AccountForm({ busy, onSubmit, className, ...attributes }: AccountFormProps) {
  const lastFocused = useRef<HTMLElement>(null)

  useEffect(() => {
    if (!busy && document.activeElement === document.body) lastFocused.current?.focus()
  }, [busy])

  return (
    <form
      noValidate
      className={classNames('vrd-account-form', className)}
      onFocus={event => {
        lastFocused.current = event.target
      }}
      onSubmit={event => {
        event.preventDefault()
        onSubmit()
      }}
      {...attributes}
    />
  )
}
