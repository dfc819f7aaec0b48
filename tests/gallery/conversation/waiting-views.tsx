/*
 * Shows what a conversation displays while something is pending: recovery banners, activity lines,
 * queued steering messages, approval cards and questions. Fixture builders fill the arrays below
 * with one sample per state, and `WaitingViews` maps them into three sections. The callbacks are
 * stubs that resolve, reject or stay pending, so each outcome can be seen without a service.
 */
import { anApproval, anItem, aRecovery, aUserMessage } from '../../../common/conversation/conversation.fixture.ts'
import type { AsyncAnswerRecord } from '../../../common/questions/index.ts'
import {
  ApprovalCard,
  AsyncQuestions,
  ConnectionRecoveryBanner,
  ModelActivityLine,
  PendingSteerList,
} from '../../../renderer/timeline/index.ts'
import { Section } from '../../../renderer/ui/index.ts'

const succeed = async () => {}
/**
 * Creates the rejection on each call. A single rejected promise made at load would count as
 * unhandled before a button was pressed.
 */
const fail = () => Promise.reject(new Error('审批已失效。'))

const recoveries = [
  aRecovery({ id: 'waiting' }),
  aRecovery({ id: 'recovered', phase: 'recovered', confirmedAt: Date.now() + 3_600_000 }),
  aRecovery({ id: 'failed', phase: 'failed', attempt: 3, stopConfirmed: true }),
  aRecovery({ id: 'cancelled', phase: 'cancelled' }),
]

/**
 * `as const` keeps each status a literal type instead of widening it to string. 'sending' gives
 * the item id `pending-steer:sending` and the client id `sending`.
 */
const steers = (['sending', 'accepted', 'uncertain', 'interrupted'] as const).map(status => ({
  status,
  item: aUserMessage({ id: `pending-steer:${status}`, clientId: status, text: '把配色改成色盲友好' }),
}))

const method = { title: '用哪种方法标准化？', options: ['TPM', 'FPKM'] }
const records: AsyncAnswerRecord[] = [
  { status: 'sending', answers: ['TPM'] },
  { status: 'failed', answers: ['用 CPM'], error: '本次答复未被接受，草稿已保留。' },
  { status: 'uncertain', answers: ['FPKM'] },
  { status: 'answered', answers: ['TPM'] },
]
/**
 * One unanswered entry comes first, then one per record, then one without questions. The record's
 * status becomes the id and so the React key, which means the statuses must stay distinct.
 */
const asked = [
  { id: 'new', questions: [method, { title: '数据库的口令是？', secret: true }], answer: undefined },
  ...records.map(answer => ({ id: answer.status, questions: [method], answer })),
  { id: 'malformed', questions: [], answer: undefined },
]

/** What stands after the last turn while something is waited for. */
export function WaitingViews() {
  const content = { ...anApproval().content, reason: '需要联网安装软件包。' }
  // The first approval rejects its decision. The second returns a promise that never settles,
  // which holds the card in its deciding state.
  return (
    <>
      <Section heading="状态">
        <div className="gallery-stack">
          {recoveries.map(recovery => (
            <ConnectionRecoveryBanner key={recovery.id} recovery={recovery} onRetry={succeed} onStop={succeed} />
          ))}
          <ModelActivityLine activity="waiting" />
          <ModelActivityLine activity="long_running" />
          <PendingSteerList messages={steers} />
        </div>
      </Section>
      <Section heading="审批">
        <div className="gallery-stack">
          <ApprovalCard approval={anApproval({ content })} onDecision={fail} />
          <ApprovalCard
            approval={anApproval({ title: '网页操作审批', content: undefined, detail: '点击“提交序列”' })}
            onDecision={() => new Promise(() => {})}
          />
        </div>
      </Section>
      <Section heading="提问">
        <div className="vrd-turn">
          {asked.map(({ id, questions, answer }) => (
            <AsyncQuestions
              key={id}
              item={anItem({ id, questions })}
              answer={answer}
              sessionId="s1"
              onAction={succeed}
            />
          ))}
        </div>
      </Section>
    </>
  )
}
