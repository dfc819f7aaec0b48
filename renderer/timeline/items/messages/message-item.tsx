/*
 * Lays out the messages of the agent and of the user from the same parts: media, then text as
 * Markdown. Text of nothing but white space is left out, so a message may consist of pictures
 * alone.
 */
import { AgentMarkdown } from '../../markdown/agent-markdown.tsx'
import type { TimelineItemProps } from '../timeline-item-props.ts'
import { MessageMedia } from './message-media.tsx'
import { UserBubble } from './user-bubble.tsx'
import { UserMessageMeta } from './user-message-meta.tsx'
import './message-item.css'

export function AgentMessage({ item, streaming, onFile, onWebLink }: TimelineItemProps) {
  return (
    <div className="vrd-stream-item vrd-agent-message">
      <MessageMedia item={item} />
      {/\S/.test(item.text) && (
        <AgentMarkdown text={item.text} streaming={streaming} onFile={onFile} onWebLink={onWebLink} />
      )}
    </div>
  )
}

export function UserMessage({ item, userStatus, onFile, onWebLink, onAttachment }: TimelineItemProps) {
  const media = <MessageMedia item={item} onAttachment={onAttachment} />
  const bubble = /\S/.test(item.text) && <UserBubble text={item.text} onFile={onFile} onWebLink={onWebLink} />
  // The status stands beside the last part. With a text that is the bubble, and the media go above
  // the row; without one the media take its place, and are not drawn a second time above.
  const last = bubble || media
  return (
    <div className="vrd-stream-item vrd-user-message">
      {bubble && media}
      {userStatus ? (
        <div className="vrd-user-message-status-row">
          <small className="vrd-user-message-status" role="status">
            {userStatus}
          </small>
          <div className="vrd-user-message-content">{last}</div>
        </div>
      ) : (
        last
      )}
      <UserMessageMeta text={item.text} sentAt={item.sentAt} />
    </div>
  )
}
