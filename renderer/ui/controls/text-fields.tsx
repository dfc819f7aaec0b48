import { type ChangeEvent, type ComponentProps, type ReactNode, useState, type WheelEvent } from 'react'
import { Icon } from '../display/icon.tsx'
import { useSharedRef } from '../use-shared-ref.ts'
import { CloseButton } from './button.tsx'

interface InputProps extends ComponentProps<'input'> {
  /** `embedded` has no frame of its own and fills its container. */
  variant?: 'default' | 'embedded'
}

export function Input({ variant = 'default', onWheel, ...attributes }: InputProps) {
  // The wheel steps a number field that has the focus, while the user only means to scroll the page.
  function leaveNumberField(event: WheelEvent<HTMLInputElement>) {
    onWheel?.(event)
    if (attributes.type === 'number') event.currentTarget.blur()
  }

  return <input data-slot="input" data-variant={variant} onWheel={leaveNumberField} {...attributes} />
}

export function Textarea(attributes: ComponentProps<'textarea'>) {
  return <textarea data-slot="textarea" {...attributes} />
}

interface SearchInputProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  /** Hears of a word when it is complete: the letters that an input method composes it of are no search. */
  onChange?: (event: { target: HTMLInputElement }) => void
  onClear?: () => void
  /** Stands behind the text. */
  children?: ReactNode
}

export function SearchInput({ onChange, onClear, className, ref, children, ...attributes }: SearchInputProps) {
  const input = useSharedRef(ref)
  const [composing, setComposing] = useState<string>()
  const value = composing ?? attributes.value

  function change(event: ChangeEvent<HTMLInputElement>) {
    const { nativeEvent, target } = event
    if (nativeEvent instanceof InputEvent && nativeEvent.isComposing) setComposing(target.value)
    else onChange?.(event)
  }

  function clear() {
    onClear?.()
    input.current?.focus()
  }

  return (
    <div data-slot="search-input" className={className}>
      <Icon name="Search" />
      <Input
        variant="embedded"
        type="search"
        ref={input}
        {...attributes}
        value={value}
        onChange={change}
        onCompositionEnd={({ currentTarget: target }) => {
          setComposing(undefined)
          onChange?.({ target })
        }}
      />
      {onClear && String(value ?? '') !== '' && (
        <CloseButton label="清除搜索" iconSize={14} disabled={attributes.disabled} onClick={clear} />
      )}
      {children}
    </div>
  )
}

interface NativeSelectProps extends Omit<ComponentProps<'select'>, 'size'> {
  size?: 'default' | 'sm'
}

export function NativeSelect({ size = 'default', ...attributes }: NativeSelectProps) {
  return (
    <span data-slot="native-select-wrapper">
      <select data-slot="native-select" data-size={size} {...attributes} />
      <Icon name="ChevronDown" size={14} data-slot="native-select-icon" />
    </span>
  )
}
