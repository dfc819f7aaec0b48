import { type HTMLAttributes, useState } from 'react'
import { classNames } from '../class-names.ts'

interface AvatarProps extends HTMLAttributes<HTMLElement> {
  /** Its first character stands in for a picture that is missing or can't be drawn. */
  name: string
  src?: string
  size?: 20 | 24 | 32 | 36 | 64
  shape?: 'person' | 'group'
}

/** Decoration: the name always stands beside it, or in the label of the control that holds it. */
export function Avatar({ name, src, size = 32, shape = 'person', className, ...attributes }: AvatarProps) {
  const [failedSrc, setFailedSrc] = useState<string>()
  const look = { className: classNames('vrd-avatar', className), 'data-size': size, 'data-shape': shape, ...attributes }
  if (src && src !== failedSrc) {
    return <img {...look} src={src} alt="" draggable={false} onError={() => setFailedSrc(src)} />
  }
  return (
    <span {...look} aria-hidden="true">
      {[...name][0]}
    </span>
  )
}
