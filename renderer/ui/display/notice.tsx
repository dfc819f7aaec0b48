import type { ComponentProps } from 'react'
import { classNames } from '../class-names.ts'
import { Button, CloseButton } from '../controls/button.tsx'
import { findNextTabStop } from '../overlays/tab-stops.ts'
import { Icon, type IconSource, type Tone } from './icon.tsx'

interface NoticeProps extends ComponentProps<'div'> {
  /** An alert has the danger look and its mark. */
  role?: 'status' | 'alert'
  tone?: Tone
  icon?: IconSource
  /** From edge to edge, below a bar. */
  flush?: boolean
  onClose?: () => void
}

/** One line of what happened, then, in a `NoticeFooter`, what can be done. */
export function Notice({
  role = 'status',
  tone,
  icon,
  flush,
  onClose,
  className,
  children,
  ...attributes
}: NoticeProps) {
  const isAlert = role === 'alert'
  return (
    <div
      role={role}
      className={classNames('vrd-notice', isAlert && 'vrd-error-notice', className)}
      data-tone={tone}
      data-flush={flush ? '' : undefined}
      {...attributes}
    >
      {isAlert ? (
        <span className="vrd-notice-mark" aria-hidden="true">
          !
        </span>
      ) : (
        icon && <Icon name={icon} />
      )}
      <div className="vrd-notice-body">{children}</div>
      {onClose && <CloseButton label="关闭提示" className="vrd-notice-close" iconSize={14} onClick={onClose} />}
    </div>
  )
}

export function NoticeFooter({ className, ...attributes }: ComponentProps<'div'>) {
  return <div className={classNames('vrd-notice-footer', className)} {...attributes} />
}

interface RetryNoticeProps extends ComponentProps<'div'>, Pick<NoticeProps, 'onClose' | 'flush'> {
  /** Returns a promise where the outcome takes a while, so that the focus waits for it. */
  onRetry: () => unknown
  retryLabel?: string
  disabled?: boolean
}

/** A failure, with the button that tries again next to its words. */
export function RetryNotice({
  onRetry,
  retryLabel = '重试',
  disabled,
  className,
  children,
  ...props
}: RetryNoticeProps) {
  return (
    <Notice className={classNames('vrd-retry-notice', className)} {...props} role="alert">
      <span>{children}</span>
      <Button
        size="sm"
        focusableWhenDisabled
        disabled={disabled}
        onClick={({ currentTarget }) => retryKeepingFocus(currentTarget, onRetry)}
      >
        {retryLabel}
      </Button>
    </Notice>
  )
}

/**
 * Most failures go as soon as they are retried, and the button with them. Once the outcome is known, its focus goes to
 * the failure that has taken its place, or else to the nearest control.
 */
async function retryKeepingFocus(button: HTMLElement, onRetry: () => unknown): Promise<void> {
  const place = button.closest('.vrd-retry-notice')?.parentElement
  const findNext = findNextTabStop(button, button.closest<HTMLElement>('dialog, main') ?? undefined)
  const outcome = onRetry()
  // An area with `useFocusAfterRemoval` would pass the focus on before the outcome is known.
  const keepFromArea = (event: Event) => event.stopPropagation()
  if (outcome) button.addEventListener('focusout', keepFromArea)
  await outcome
  await new Promise(requestAnimationFrame)
  button.removeEventListener('focusout', keepFromArea)
  if (document.activeElement !== document.body) return
  const heir = place?.querySelector<HTMLElement>(':scope > .vrd-retry-notice button') ?? findNext()
  heir?.focus({ preventScroll: true })
}
