/*
 * Draws a closable notice and, in the alert role, gives it a footer from which the report's id can
 * be copied. The outer component derives a key from the failure, the middle one holds the
 * dismissal and the id, and the alert body owns the store that files the report. The body sorts
 * the children into text and buttons, and replaces the text when the message is recognised as a
 * quota failure.
 */
import { Children, type ComponentProps, isValidElement, type ReactNode, useState } from 'react'
import type { ErrorReport } from '../../../common/error-report.ts'
import { describeQuotaError } from '../../../common/turn-failures/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Button, classNames, Icon, Notice, NoticeFooter } from '../../ui/index.ts'
import { useOwnedStore, useStore } from '../store/index.ts'
import { ErrorFiling } from './error-filing.ts'
import './failures.css'

interface ErrorReportNoticeProps
  extends Pick<ComponentProps<typeof Notice>, 'role' | 'className' | 'flush' | 'icon' | 'tone'> {
  /** What tells this notice from the next, and the text that an alert files. */
  noticeKey: string
  /**
   * In an alert, buttons among these move to the footer, and the rest isn't drawn for a quota
   * failure.
   */
  children?: ReactNode
  onDismiss?: () => void
  /**
   * Becomes the id of the report; without it the notice makes its own.
   */
  errorId?: string
  reportContext?: Pick<ErrorReport, 'conversationId' | 'turnId'>
  /**
   * Drawn only in an alert, where the footer then folds away together with them.
   */
  details?: ReactNode
}

const copyTexts = {
  none: { button: '复制报错记录', status: '' },
  done: { button: '已复制报错 ID', status: '报错 ID 已复制' },
  failed: { button: '复制失败，点击重试', status: '未能复制，请重试' },
}

/** A notice that can be dismissed. As an alert it also files its text as an error report. */
export function ErrorReportNotice(props: ErrorReportNoticeProps) {
  const { noticeKey, reportContext } = props
  // Another failure is another notice: it shows although the last was dismissed, and gets a report of its own.
  const identity = JSON.stringify([noticeKey, reportContext?.conversationId, reportContext?.turnId])
  // A new key remounts the component, which drops both `dismissed` and the id. Missing context ids
  // turn into null, as in `["x",null,null]`, so the key stays the same from one render to the
  // next.
  return <DismissibleNotice key={identity} {...props} />
}

function DismissibleNotice(props: ErrorReportNoticeProps) {
  const { noticeKey, role = 'status', errorId, reportContext } = props
  const [dismissed, setDismissed] = useState(false)
  // Passed as an initializer, `newId` supplies one id for the whole life of this mount, so later
  // renders show the number that was filed.
  const [ownId] = useState(newId)
  const report = { id: errorId ?? ownId, message: noticeKey, ...reportContext }

  function dismiss() {
    setDismissed(true)
    props.onDismiss?.()
  }

  if (dismissed) return null
  return (
    <Notice
      role={role}
      flush={props.flush}
      icon={props.icon}
      tone={props.tone}
      className={classNames(props.className, 'vrd-dismissible-notice')}
      onClose={dismiss}
    >
      {role === 'alert' ? (
        <AlertBody key={report.id} report={report} details={props.details}>
          {props.children}
        </AlertBody>
      ) : (
        props.children
      )}
    </Notice>
  )
}

function AlertBody({ report, details, children }: { report: ErrorReport; details: ReactNode; children: ReactNode }) {
  const filing = useOwnedStore(() => new ErrorFiling(window.desktop, report))
  const { statusText, copy = 'none' } = useStore(filing)
  // This looks at the filed text, which is the notice key, not at the children.
  const quota = describeQuotaError(report.message)
  const parts = Children.toArray(children)

  const footer = (
    <NoticeFooter>
      {parts.filter(isButton)}
      <Button variant="ghost" size="sm" title={`${statusText} · ${report.id}`} onClick={() => filing.copyId()}>
        <Icon name="Copy" size={14} />
        {copyTexts[copy].button}
      </Button>
      <span className="vrd-visually-hidden" role="status">
        {copyTexts[copy].status}
      </span>
    </NoticeFooter>
  )

  return (
    <>
      <div>
        {quota ? (
          <>
            <b>{quota.title}</b>
            <p>{quota.description}</p>
          </>
        ) : (
          parts.filter(part => !isButton(part))
        )}
      </div>
      {details ? (
        <details className="vrd-notice-details">
          <summary>
            <Icon name="ChevronRight" size={14} />
            详情
          </summary>
          {details}
          {footer}
        </details>
      ) : (
        footer
      )}
    </>
  )
}

/**
 * Compares the element's own type, so a button inside a fragment or a wrapping component counts as
 * text and would vanish behind a quota description.
 */
function isButton(part: ReactNode): boolean {
  return isValidElement(part) && (part.type === 'button' || part.type === Button)
}
