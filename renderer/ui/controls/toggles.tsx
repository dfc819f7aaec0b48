/*
 * Check box, switch and segmented choice, drawn as buttons that keep no state: each reports the
 * wanted value, and the caller passes it back in. Check box and switch share one private toggle,
 * which runs the caller's own click handler first and lets it veto the change with
 * `preventDefault`.
 */
import type { ComponentProps, KeyboardEvent, MouseEvent, PropsWithChildren } from 'react'
import { classNames } from '../class-names.ts'
import { Icon } from '../display/icon.tsx'

interface ToggleProps<Checked> extends Omit<ComponentProps<'button'>, 'children'> {
  checked: Checked
  onCheckedChange?: (checked: boolean) => void
}

export function Checkbox({ onKeyDown, ...props }: ToggleProps<boolean | 'mixed'>) {
  // As on a native check box, Enter submits the form. A button would take the tick back instead.
  function submitOnEnter(event: KeyboardEvent<HTMLButtonElement>) {
    onKeyDown?.(event)
    if (event.key !== 'Enter' || event.defaultPrevented) return
    // Without this the browser would turn Enter into a click on the button and change the tick.
    event.preventDefault()
    // Clicking the submit button, and not calling `submit()`, keeps the form's validation and
    // submit handlers in play. Outside a form nothing happens.
    event.currentTarget.form?.querySelector<HTMLElement>('[type=submit]')?.click()
  }

  return (
    <Toggle role="checkbox" data-slot="checkbox" onKeyDown={submitOnEnter} {...props}>
      <Icon name="Check" size={14} data-slot="checkbox-indicator" />
    </Toggle>
  )
}

export function Switch(props: ToggleProps<boolean>) {
  return <Toggle data-slot="switch" {...props} />
}

function Toggle({
  checked,
  onCheckedChange,
  onClick,
  ...attributes
}: ToggleProps<boolean | 'mixed'> & PropsWithChildren) {
  function toggle(event: MouseEvent<HTMLButtonElement>) {
    onClick?.(event)
    // `mixed` and false both become true; only true becomes false.
    if (!event.defaultPrevented) onCheckedChange?.(checked !== true)
  }

  // The spread comes last, so the check box's `role` replaces `switch`. `onClick` was taken out
  // above and can't replace `toggle`.
  return <button type="button" role="switch" aria-checked={checked} onClick={toggle} {...attributes} />
}

interface SegmentedProps<Value> extends Omit<ComponentProps<'fieldset'>, 'onChange' | 'children'> {
  value: Value
  options: readonly { value: Value; label: string; description?: string; disabled?: boolean }[]
  onChange: (value: Value) => void
}

/** One of a few, as a row of toggle buttons. */
export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  const { value, options, onChange, className, ...attributes } = props
  return (
    <fieldset className={classNames('vrd-segmented', className)} {...attributes}>
      {options.map(option => (
        <button
          key={option.value}
          type="button"
          title={option.description}
          disabled={option.disabled}
          aria-pressed={option.value === value}
          onClick={() => option.value !== value && onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
