/*
 * Wraps an avatar and adds an unread badge when the count is above zero. Assistive technology gets
 * the exact count from the label, while the visible text is the formatted, possibly shortened one.
 */
import type { ReactNode } from 'react'
import { useMessages } from '../../../i18n/index.ts'
import { formatUnreadBadge } from '../../sync/unread-total.ts'
import './standalone.css'

export function UnreadAvatarBadge({ count, children }: { count: number; children: ReactNode }) {
  const { translate } = useMessages('collaboration')
  return (
    <span className="collaboration-badged-avatar">
      {children}
      {count > 0 && (
        <span role="img" className="vrd-count" aria-label={translate('direct.unreadCount', { count })}>
          {formatUnreadBadge(count)}
        </span>
      )}
    </span>
  )
}
