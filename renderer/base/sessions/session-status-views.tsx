/*
 * Draws a session's status and its pinned state as small marks. Icon and tooltip text both come
 * from `describeSessionStatus`, so the two agree for the same session. The status icon is hidden
 * from assistive technology, while the pin mark carries its own label.
 */
import type { ReactElement } from 'react'
import { describeSessionStatus, type StatusSubject } from '../../../common/workbench/index.ts'
import { Icon, Tooltip, TooltipContent, TooltipTrigger } from '../../ui/index.ts'
import './sessions.css'

/** It says nothing to assistive technology: the entry's name carries the label. */
export function SessionStatusIcon({ session }: { session: StatusSubject }) {
  const { icon, tone, spinning } = describeSessionStatus(session)
  return (
    <span className="vrd-session-status-icon" aria-hidden="true">
      <Icon name={icon} tone={tone} spin={spinning} strokeWidth={1.6} />
    </span>
  )
}

/**
 * `children` is one element because it is handed to the trigger as its `render`, not nested inside
 * it.
 */
export function SessionStatusTooltip({ session, children }: { session: StatusSubject; children: ReactElement }) {
  return (
    <Tooltip>
      <TooltipTrigger delay={300} render={children} />
      <TooltipContent side="right">{describeSessionStatus(session).label}</TooltipContent>
    </Tooltip>
  )
}

export function PinnedMark() {
  return (
    <span className="vrd-pinned-mark" role="img" title="已置顶" aria-label="已置顶">
      <Icon name="Pin" tone="muted" />
    </span>
  )
}
