import type { ComponentProps } from 'react'
import { classNames } from '../class-names.ts'
import { Icon, type IconSource } from '../display/icon.tsx'
import { type ButtonVariant, variantFromClasses } from './button-variant.ts'

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: 'md' | 'sm' | 'icon'
  loading?: boolean
  /** For one that its own click disables, such as “next” at the last page: the keyboard's focus would be lost with it. */
  focusableWhenDisabled?: boolean
}

/** Class names can say the variant too, and would do so by accident: a caller that has some names it. */
type NamedVariant = { variant: ButtonVariant } | { className?: undefined }

export function Button({
  variant,
  size = 'md',
  loading,
  disabled,
  focusableWhenDisabled,
  className = '',
  children,
  ...attributes
}: ButtonProps & NamedVariant) {
  const isOff = disabled || loading
  return (
    <button
      type="button"
      className={classNames('vrd-ui-button', className)}
      data-variant={variant ?? variantFromClasses(className)}
      data-size={size}
      aria-busy={loading || undefined}
      disabled={isOff && !focusableWhenDisabled}
      {...attributes}
      {...(isOff && focusableWhenDisabled && { 'aria-disabled': true, onClick: undefined })}
    >
      {loading && <span className="vrd-ui-button-spinner" aria-hidden="true" />}
      {children}
    </button>
  )
}

interface IconButtonProps extends ButtonProps {
  /** Both the accessible name and the tooltip. */
  label: string
  icon?: IconSource
  iconSize?: number
}

export function IconButton({ variant = 'ghost', label, icon, iconSize, children, ...attributes }: IconButtonProps) {
  return (
    <Button variant={variant} size="icon" aria-label={label} title={label} {...attributes}>
      {icon ? <Icon name={icon} size={iconSize} /> : children}
    </Button>
  )
}

export function CloseButton(props: Omit<IconButtonProps, 'icon' | 'children'>) {
  return <IconButton icon="X" {...props} />
}
