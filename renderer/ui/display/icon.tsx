import type { LucideIcon, LucideProps } from 'lucide-react'
import { classNames } from '../class-names.ts'
import { type IconName, iconRegistry } from './icon-registry.ts'

export type Tone = 'muted' | 'brand' | 'success' | 'warning' | 'danger'

/** A registered name, or the drawing of an icon that only one view uses. */
export type IconSource = IconName | LucideIcon

interface IconProps extends Omit<LucideProps, 'name'> {
  name: IconSource
  spin?: boolean
  tone?: Tone
}

export function Icon({ name, size = 16, strokeWidth = 1.75, spin, tone, className, ...attributes }: IconProps) {
  const Drawing: LucideIcon | undefined = typeof name === 'string' ? iconRegistry[name] : name
  // A name that was stored by another version may be unknown.
  if (!Drawing) return null
  return (
    <Drawing
      className={classNames('vrd-icon', className)}
      size={size}
      strokeWidth={strokeWidth}
      data-spin={spin ? '' : undefined}
      data-tone={tone}
      {...attributes}
    />
  )
}
