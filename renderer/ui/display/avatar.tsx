import { useState } from 'react'
import { classNames } from '../class-names.ts'

interface AvatarProps {
  /** Its first character stands in for a picture that is missing or can't be drawn. */
  name: string
  src?: string
  size?: 20 | 24 | 32 | 36 | 64
  shape?: 'person' | 'group'
  className?: string
}

/** Decoration: the name always stands beside it, or in the label of the control that holds it. */
export function Avatar({ name, src, size = 32, shape = 'person', className }: AvatarProps) {
  const [failedSrc, setFailedSrc] = useState<string>()
  const look = { className: classNames('vrd-avatar', className), 'data-size': size, 'data-shape': shape }
  if (src && src !== failedSrc)
    return <img {...look} src={src} alt="" draggable={false} onError={() => setFailedSrc(src)} />
  return (
    <span {...look} aria-hidden="true">
      {[...name][0]}
    </span>
  )
}
