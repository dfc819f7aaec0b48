/*
 * Draws one part of a shared message according to its kind. Text and images have components of
 * their own, literature gets a small citation block, and the other kinds share Line, which puts an
 * icon, a name and a detail in one row.
 */
import { memo } from 'react'
import type { SharePart } from '../../../common/sharing/index.ts'
import { unreachable } from '../../../lib/pure/records.ts'
import { Icon, type IconName } from '../../ui/index.ts'
import { formatExactBytes } from './formats.ts'
import { ShareImageThumb } from './share-image-thumb.tsx'
import { ShareText } from './share-text.tsx'
import './parts.css'

/**
 * The memo skips the redraw as long as the same part object is passed, which spares long lists
 * whose rows change only their ticks.
 */
export const SharePartView = memo(function SharePartView({ part }: { part: SharePart }) {
  switch (part.kind) {
    case 'text':
      return <ShareText text={part.text} />
    case 'image':
      return <ShareImageThumb name={part.name} dataURL={part.dataURL} unavailable={part.unavailable} />
    case 'file':
      return <Line icon="File" name={part.name} detail={formatExactBytes(part.bytes)} />
    case 'folder':
      return (
        <Line icon="Folder" name={part.name} detail={`${part.fileCount} 个文件 · ${formatExactBytes(part.bytes)}`} />
      )
    case 'record':
      return <Line icon="MessageCircle" name={part.title} detail={`${part.count} 条记录`} />
    case 'literature':
      return (
        <p className="vrd-share-citation">
          <b>{part.title}</b>
          <small>{`${part.authors.join('、')} ${part.year ?? ''}`}</small>
          <small>{part.fullText ? '包含原文' : '仅题录'}</small>
        </p>
      )
    // A kind added to SharePart needs a case above, or it ends up here.
    default:
      return unreachable(part)
  }
})

function Line({ icon, name, detail }: { icon: IconName; name: string; detail: string }) {
  return (
    <p className="vrd-share-line">
      <Icon name={icon} />
      {name}
      <small>{detail}</small>
    </p>
  )
}
