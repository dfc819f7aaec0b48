import type { ReactNode } from 'react'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { Icon } from '../../ui/index.ts'
import './parts.css'

/** What stands on a share's card in a conversation, whether it has arrived or is still on its way. */
export function CardFace({ title, children }: { title: string; children: ReactNode }) {
  return (
    <>
      <Icon name="Share2" tone="brand" />
      <span>
        <b>{withoutDirectionMarks(title)}</b>
        {children}
      </span>
    </>
  )
}
