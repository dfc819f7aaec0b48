/*
 * Draws the descriptive parts of a received share: a summary with badges, counts, dates and
 * origin, and a section for a single literature record. Both are plain functions of their props
 * and hold no state. What the share lacks is left out or replaced by a fallback text.
 */
import type { ReceivedLiterature, ReceivedShareContent } from '../../../common/sharing/index.ts'
import { Icon } from '../../ui/index.ts'
import { formatShareTime } from '../parts/formats.ts'

/**
 * The order here is the order on screen. The const assertion keeps the field names literal, so
 * that they can index a literature record.
 */
const identifiers = [
  ['doi', 'DOI'],
  ['pmid', 'PMID'],
  ['pmcid', 'PMCID'],
  ['arxiv_id', 'arXiv'],
] as const

export function ShareOverview({ content }: { content: ReceivedShareContent }) {
  // An expiry of null is shown as permanent, while an absent one shows no validity at all.
  const { source_kind: kind, conversations, files, created_at, expires_at, source_context: context, note } = content
  const isFromAgent = kind === 'vrd_agent_text' || kind === 'vrd_agent_record'
  const otherKind = conversations.length > 0 ? '对话记录' : '资料分享'
  // Counts across conversations: two of them with 3 and 4 messages give 7. A count of 0 hides its
  // label.
  const messageCount = conversations.flatMap(({ messages }) => messages).length
  return (
    <>
      <div className="vrd-share-line">
        <span className="vrd-badge" data-tone="brand">
          {isFromAgent ? '智能体对话' : otherKind}
        </span>
        <span className="vrd-badge">只读分享</span>
      </div>
      <h3>{content.title}</h3>
      <p className="vrd-share-facts">
        {messageCount > 0 && <span>{`${messageCount} 条消息`}</span>}
        {files.length > 0 && <span>{`${files.length} 个附件`}</span>}
        {created_at && <span title="分享内容生成时间">{formatShareTime(created_at)}</span>}
        {expires_at === null && <span>永久有效</span>}
        {expires_at && <span>{`有效期至 ${formatShareTime(expires_at)}`}</span>}
      </p>
      <dl className="vrd-facts">
        {(isFromAgent || context) && (
          <>
            <Fact name="所属项目" value={context?.project_name} ifMissing="未附带项目名称" />
            <Fact name="原会话" value={context?.conversation_title} ifMissing="未附带会话名称" />
          </>
        )}
        {note?.trim() && <Fact name="分享备注" value={note} />}
      </dl>
    </>
  )
}

/**
 * An empty string counts as missing, like undefined. The attribute becomes undefined rather than
 * false, because React would write false out as text and a selector on the attribute would still
 * match.
 */
function Fact({ name, value, ifMissing }: { name: string; value: string | undefined; ifMissing?: string }) {
  return (
    <>
      <dt>{name}</dt>
      <dd data-missing={!value || undefined}>{value || ifMissing}</dd>
    </>
  )
}

export function SharedLiterature({ literature }: { literature: ReceivedLiterature }) {
  const { title, authors, year, journal, abstract, artifact_ids: attached } = literature
  // An absent identifier yields an empty list, which flatMap drops. With a doi of 10.1/x and a
  // pmid of 7 the line reads "DOI 10.1/x · PMID 7".
  const ids = identifiers.flatMap(([field, label]) => (literature[field] ? `${label} ${literature[field]}` : []))
  return (
    <section>
      <h4>{title}</h4>
      <small>{[authors.join(', '), year, journal].filter(Boolean).join(' · ')}</small>
      {ids.length > 0 && <small>{ids.join(' · ')}</small>}
      {abstract && (
        <details>
          <summary>
            <Icon name="ChevronRight" size={14} />
            摘要
          </summary>
          <p>{abstract}</p>
        </details>
      )}
      <small>{attached.length > 0 ? `${attached.length} 个原文附件` : '仅题录'}</small>
    </section>
  )
}
