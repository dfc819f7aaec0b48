import { useState } from 'react'
import { raiseWindowEvent } from '../../base/index.ts'
import { Button, Notice } from '../../ui/index.ts'
import './parts.css'

/** A failure that the pollers may overcome. Once dismissed it stays away until another message comes. */
export function LiveStatusNotice({ message }: { message: string }) {
  return message ? <DismissibleNotice key={message} message={message} /> : null
}

function DismissibleNotice({ message }: { message: string }) {
  const [isDismissed, setDismissed] = useState(false)
  if (isDismissed) return null
  return (
    <Notice className="collaboration-status" tone="danger" flush onClose={() => setDismissed(true)}>
      <span>{message}</span>
      <Button size="sm" title="重试" onClick={() => raiseWindowEvent('vrd:collaboration-retry')}>
        重试
      </Button>
    </Notice>
  )
}

/** `local`: what is shown came from the desktop's cache, and the service hasn't confirmed it yet. */
export function CollaborationSyncNotice({ local }: { local: boolean }) {
  return local ? <Notice flush>显示本地记录，等待同步</Notice> : null
}
