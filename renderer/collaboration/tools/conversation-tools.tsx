import type { ReactNode } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { Notice } from '../../ui/index.ts'
import { CollaborationAvatar } from '../parts/collaboration-avatar.tsx'
import type { ConversationToolState } from './conversation-tool-state.ts'

interface ConversationToolsProps {
  conversation: ConversationRef
  title: string
  subtitle?: ReactNode
  avatarPath?: string | null
  state: ConversationToolState
  children: ReactNode
}

/** The frame of an open conversation. */
export function ConversationTools({
  conversation: { kind },
  title,
  subtitle,
  avatarPath,
  state,
  children,
}: ConversationToolsProps) {
  return (
    <>
      <header className="vrd-bar">
        <CollaborationAvatar
          name={title}
          avatarPath={avatarPath}
          size={24}
          shape={kind === 'group' ? 'group' : 'person'}
        />
        <h1 id={kind === 'group' ? 'collaboration-group-title' : 'collaboration-chat-title'}>{title}</h1>
        {subtitle}
      </header>
      {state.locating && <Notice flush>正在定位消息…</Notice>}
      {state.locateError && (
        <Notice flush role="alert" onClose={state.clearTarget}>
          {state.locateError}
        </Notice>
      )}
      {children}
    </>
  )
}
