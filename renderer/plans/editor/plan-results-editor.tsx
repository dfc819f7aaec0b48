/*
 * Lets the user correct the results of a plan's runs. The drafts come in as `results` and are
 * changed through the store's `editor`, while the runs last loaded come from `page.selected`.
 * Comparing the two shows whether a result has been rewritten since its draft began. Saving is
 * left to the form around it, which submits results and plan together.
 */
import {
  type CloudPlanRun,
  isResultEdited,
  type PlanEditState,
  type PlanResultEdit,
  planTimeLabel,
} from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, Field, Notice, NoticeFooter, Textarea } from '../../ui/index.ts'
import { ChoiceSelect, type Choices } from '../parts/choice-select.tsx'
import { outcomeLabel } from '../store/plan-actions.ts'
import type { PlansStore } from '../store/plans-store.ts'

const statuses: Choices<PlanResultEdit['status']> = [
  ['success', '完成'],
  ['partial', '部分完成'],
  ['failed', '失败'],
]

export function PlanResultsEditor({ page, results = {} }: { page: PlansStore; results: PlanEditState['results'] }) {
  const { runs, cursor, loadingOlder } = useStore(page.selected)
  // Newest runs come first. `Object.values` makes a new array, so sorting it does not touch the
  // store's object.
  const entries = Object.values(results).sort((a, b) => b.run.created_at - a.run.created_at)
  return (
    <section className="vrd-plan-results" aria-label="执行结果">
      <h3>执行结果</h3>
      <small>修改已结束执行的结果，保存时与计划一起提交。</small>
      {entries.length === 0 && <small>暂无可编辑的执行结果</small>}
      {entries.map(entry => (
        <ResultEntry
          key={entry.run.id}
          entry={entry}
          newer={runs.find(run => run.id === entry.run.id && run.result_revision > entry.run.result_revision)}
          onChange={patch => page.editor.changeResult(entry.run.id, patch)}
        />
      ))}
      {cursor && (
        <Button disabled={loadingOlder} onClick={() => page.selected.loadOlder()}>
          {loadingOlder ? '正在读取记录…' : '加载更早记录'}
        </Button>
      )}
    </section>
  )
}

interface ResultEntryProps {
  entry: PlanResultEdit
  /** The same run, with a result that someone else has written since. */
  newer: CloudPlanRun | undefined
  /**
   * The parent adds the run's id, so an entry patches just its own draft. Passing `run` alone
   * swaps the version that the draft is based on and keeps the typed status and summary.
   */
  onChange: (patch: Partial<PlanResultEdit>) => void
}

/**
 * A draft based on result revision 2 gets the notice once the loaded run has revision 3. Accepting
 * makes `newer` the draft's run, the revisions are equal again, and the notice goes. The summary
 * is required only in an edited entry, so that an untouched run without one does not block saving
 * the plan.
 */
function ResultEntry({ entry, newer, onChange }: ResultEntryProps) {
  return (
    <fieldset className="vrd-form">
      <legend>{`${planTimeLabel(entry.run.created_at)} · ${outcomeLabel(entry.run)}`}</legend>
      {newer && (
        <Notice tone="warning" icon="CircleAlert" data-wide>
          <span>云端结果已有更新，当前输入已保留</span>
          <p className="vrd-plan-text">{newer.latest_result?.summary || '暂无结果摘要'}</p>
          <NoticeFooter>
            <Button size="sm" onClick={() => onChange({ run: newer })}>
              保留输入并使用最新版本
            </Button>
          </NoticeFooter>
        </Notice>
      )}
      <Field label="结果状态">
        {({ id }) => (
          <ChoiceSelect id={id} value={entry.status} choices={statuses} onChoose={status => onChange({ status })} />
        )}
      </Field>
      <Field label="结果摘要" data-wide>
        {({ id }) => (
          <Textarea
            id={id}
            value={entry.summary}
            maxLength={10_000}
            placeholder="填写本次执行的最终结果"
            required={isResultEdited(entry)}
            onChange={({ target }) => onChange({ summary: target.value })}
          />
        )}
      </Field>
    </fieldset>
  )
}
