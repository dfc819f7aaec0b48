/*
 * Draws the small status lines of the timeline: model silence, compaction, and messages sent into
 * a running turn. They share `StatusLine`, which supplies the paragraph, its `status` role and the
 * optional icon, and hand their own classes or data attributes through it.
 */
import type { ComponentProps } from 'react'
import type { ModelActivity, PendingSteerItem } from '../../../common/conversation/index.ts'
import { classNames, Icon, type IconName } from '../../ui/index.ts'
import { StableTimelineItem } from '../items/timeline-item.tsx'
import './status.css'

/**
 * `className` is taken out and merged, since the spread of `attributes` comes last and would
 * replace the base class. A `role` passed by a caller does win over `status`.
 */
export function StatusLine({ icon, className, children, ...attributes }: ComponentProps<'p'> & { icon?: IconName }) {
  return (
    <p role="status" className={classNames('vrd-status-line', className)} {...attributes}>
      {icon && <Icon name={icon} size={14} spin={icon === 'LoaderCircle'} />}
      {children}
    </p>
  )
}

export function ModelActivityLine({ activity }: { activity: ModelActivity }) {
  return (
    <StatusLine icon="Clock" data-model-activity={activity}>
      {activity === 'long_running' ? '仍在处理中，已有内容已保留' : '正在等待模型响应…'}
    </StatusLine>
  )
}

export function CompactionRow({ running }: { running?: boolean }) {
  return (
    <StatusLine
      icon={running ? 'LoaderCircle' : 'CircleCheck'}
      className={classNames('vrd-compaction-row', running && 'is-running')}
    >
      {running ? '正在压缩中…' : '已完成压缩'}
    </StatusLine>
  )
}

/**
 * Looked up by a message's status, so a new status needs an entry here, or its line is drawn
 * without words.
 */
const pendingSteerStatusTexts = {
  sending: '正在发送引导…',
  accepted: '等待智能体接收',
  uncertain: '接收结果待确认，消息已保留',
  interrupted: '执行已停止，未确认接收的消息已保留',
}

/** What was sent into the running turn and hasn't been taken up yet. */
export function PendingSteerList({ messages }: { messages: PendingSteerItem[] }) {
  return messages.map(({ item, status }) => (
    <div key={item.id} className="vrd-pending-steer" data-pending-steer={item.clientId}>
      <StableTimelineItem item={item} />
      <StatusLine className="vrd-pending-steer-status">{pendingSteerStatusTexts[status]}</StatusLine>
    </div>
  ))
}
