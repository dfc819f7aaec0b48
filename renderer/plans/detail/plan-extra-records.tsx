/*
 * Shows what a plan has on record besides its runs: occurrences that have no run, and results from
 * before its migration. A store that belongs to the component holds both. It is read on mounting
 * and again whenever the snapshot's revision changes, and older results are added a page at a time
 * on request.
 */
import { useEffect } from 'react'
import { type CloudPlan, planErrorHint, planStateLabel } from '../../../common/plans/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, InlineError } from '../../ui/index.ts'
import type { CloudPlansClient } from '../client/cloud-plans-client.ts'
import type { LegacyResult } from '../client/records.ts'
import { FoldedSection } from '../parts/folded-section.tsx'
import { ExtraRecordsStore } from './extra-records-store.ts'

interface PlanExtraRecordsProps {
  client: CloudPlansClient
  /** Another plan needs another `key`. */
  plan: CloudPlan
  /** Of the snapshot. */
  revision: number
}

export function PlanExtraRecords({ client, plan, revision }: PlanExtraRecordsProps) {
  // Nothing here tells the hook that `plan` has changed, so a store for another plan comes from
  // the new `key`.
  const records = useOwnedStore(() => new ExtraRecordsStore(client, plan))
  const { occurrences, legacy, next, olderFailed } = useStore(records)
  // biome-ignore lint/correctness/useExhaustiveDependencies: Any change at the service may have added an occurrence.
  useEffect(() => void records.read(), [records, revision])
  // An occurrence with a `run_id` is left out, since its run belongs to the list of runs.
  const withoutRun = occurrences.filter(({ run_id }) => !run_id)

  // `scheduled_at` counts seconds and `Date` takes milliseconds, hence the factor of 1000. The
  // occurrences' section vanishes when empty, while that of old results stays for any migrated
  // plan and says that there are none.
  return (
    <>
      {withoutRun.length > 0 && (
        <FoldedSection summary="触发与待办记录">
          {withoutRun.map(({ id, scheduled_at, state, reason }) => (
            <div key={id}>
              <p>{`${new Date(scheduled_at * 1000).toLocaleString('zh-CN')} · ${planStateLabel(state)}`}</p>
              {reason && <small>{planErrorHint(reason)}</small>}
            </div>
          ))}
        </FoldedSection>
      )}
      {plan.migration_id && (
        <FoldedSection summary="迁移前的执行结果（只读）">
          {legacy.length === 0 && <small>暂无旧执行结果</small>}
          {legacy.map(result => (
            <LegacyEntry key={result.id} result={result} />
          ))}
          {olderFailed && <InlineError>旧记录暂时无法加载，请重试。</InlineError>}
          {next !== null && <Button onClick={() => records.loadOlder()}>加载更早结果</Button>}
        </FoldedSection>
      )}
    </>
  )
}

/**
 * Apart from the id, each field may be missing or null, so each has a substitute or is left out.
 * The time of the report stands in for a missing time of finishing.
 */
function LegacyEntry({ result: { status, finishedAt, reportedAt, summary, detail } }: { result: LegacyResult }) {
  return (
    <article className="vrd-plan-record">
      <span>{planStateLabel(status ?? '', '历史记录')}</span>
      <small>{localTime(finishedAt || reportedAt)}</small>
      <p className="vrd-plan-text">{summary || '未填写摘要'}</p>
      {detail && <small className="vrd-plan-text">{detail}</small>}
    </article>
  )
}

/** An earlier version may have kept anything there. */
function localTime(text: string | null | undefined): string {
  // A missing text makes an invalid date and comes back as no text. A text that can't be read as a
  // date comes back as it stands, so whatever was recorded can still be seen.
  const time = new Date(text ?? '')
  return Number.isNaN(time.getTime()) ? (text ?? '') : time.toLocaleString('zh-CN')
}
