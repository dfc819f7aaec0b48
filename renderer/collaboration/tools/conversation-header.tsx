/*
 * Draws the bar above a conversation: avatar, title, the switch between messages and files, and
 * the buttons for the side panels. It keeps no state, so the chosen view and the open panel come
 * in as props and clicks go out through `onView` and `onPanel`.
 */
import type { MouseEvent, ReactNode } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import { Button, Icon, IconButton, TabList } from '../../ui/index.ts'
import { CollaborationAvatar } from '../parts/collaboration-avatar.tsx'
import type { ToolPanelName } from './conversation-tool-state.ts'
import type { MainView } from './tool-memory.ts'

interface ConversationHeaderProps {
  conversation: ConversationRef
  title: string
  subtitle?: ReactNode
  avatarPath?: string | null
  view: MainView
  panel?: ToolPanelName
  onView: (view: MainView) => void
  onPanel: (panel: ToolPanelName, button: HTMLElement) => void
}

/**
 * `as const` keeps the ids as the literals 'messages' and 'files'; as plain strings they would no
 * longer fit `MainView`.
 */
const views = [
  { id: 'messages', label: '消息' },
  { id: 'files', label: '文件' },
] as const

/** A friend who hasn't been written to has no conversation yet, and so no tools. */
export function ConversationHeader(props: ConversationHeaderProps) {
  const { conversation, title, avatarPath, panel, onPanel } = props
  const isGroup = conversation.kind === 'group'
  // Builds the props that the three panel buttons share. As `panel` holds a single name, no more
  // than one button reports itself expanded.
  const opening = (name: ToolPanelName) => ({
    'aria-expanded': panel === name,
    // `currentTarget` is the button itself, even when the click lands on the icon or text inside
    // it. The caller keeps that element to give it the focus back later.
    onClick: (event: MouseEvent<HTMLElement>) => onPanel(name, event.currentTarget),
  })
  return (
    <header className="vrd-bar collaboration-header">
      <CollaborationAvatar name={title} avatarPath={avatarPath} size={24} shape={isGroup ? 'group' : 'person'} />
      <h1 id={isGroup ? 'collaboration-group-title' : 'collaboration-chat-title'} title={title}>
        {title}
      </h1>
      {props.subtitle}
      <span className="vrd-spacer" />
      {conversation.id && (
        <>
          <TabList label="会话内容" tabs={views} selected={props.view} onSelect={props.onView} />
          <span className="vrd-bar-divider" />
          <Button variant="ghost" size="sm" aria-label="Pin" title="查看 Pin 消息" {...opening('message-pins')}>
            <Icon name="Pin" />
            <span>Pin</span>
          </Button>
          <IconButton icon="Search" label="查找历史消息" {...opening('search')} />
          <IconButton icon="Ellipsis" label="会话设置" {...opening('settings')} />
        </>
      )}
    </header>
  )
}
