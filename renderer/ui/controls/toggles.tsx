import type { ComponentProps } from 'react'
import { classNames } from '../class-names.ts'
import { Icon } from '../display/icon.tsx'

interface ToggleProps<Checked> extends Omit<ComponentProps<'button'>, 'onClick' | 'children'> {
  checked: Checked
  onCheckedChange?: (checked: boolean) => void
}

export function Checkbox({ checked, onCheckedChange, ...attributes }: ToggleProps<boolean | 'mixed'>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: an input can't hold the check mark.
    <button
      type="button"
      role="checkbox"
      data-slot="checkbox"
      aria-checked={checked}
      onClick={() => onCheckedChange?.(checked !== true)}
      {...attributes}
    >
      <Icon name="Check" size={14} data-slot="checkbox-indicator" />
    </button>
  )
}

export function Switch({ checked, onCheckedChange, ...attributes }: ToggleProps<boolean>) {
  return (
    <button
      type="button"
      role="switch"
      data-slot="switch"
      aria-checked={checked}
      onClick={() => onCheckedChange?.(!checked)}
      {...attributes}
    />
  )
}

interface SegmentedProps<Value> extends Omit<ComponentProps<'fieldset'>, 'onChange' | 'children'> {
  value: Value
  options: readonly { value: Value; label: string; description?: string }[]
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
          aria-pressed={option.value === value}
          onClick={() => option.value !== value && onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </fieldset>
  )
}
