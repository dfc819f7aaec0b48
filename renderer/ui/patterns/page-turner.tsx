/*
 * Puts a back and a forward button around optional content and reports a press as a step of -1 or
 * 1. It holds no page itself, so the caller must move and then pass new flags.
 */
import type { ReactNode } from 'react'
import { Button } from '../controls/button.tsx'

export interface PageTurnerProps {
  hasPrevious: boolean
  hasNext: boolean
  onTurn: (step: 1 | -1) => void
  /** Stands between the two buttons, such as the page's number. */
  children?: ReactNode
}

export function PageTurner({ hasPrevious, hasNext, onTurn, children }: PageTurnerProps) {
  return (
    <>
      <Button focusableWhenDisabled variant="ghost" size="sm" disabled={!hasPrevious} onClick={() => onTurn(-1)}>
        上一页
      </Button>
      {children}
      <Button focusableWhenDisabled variant="ghost" size="sm" disabled={!hasNext} onClick={() => onTurn(1)}>
        下一页
      </Button>
    </>
  )
}
