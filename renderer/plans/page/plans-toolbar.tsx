/*
 * Offers the search, filters and view choice above the plans and passes changes to the store:
 * narrow for the filter, show for the view and day. It keeps no state of its own, so the fields
 * show what the store holds. The computers on offer come from the known targets and from those
 * that the plans name.
 */
import { useMemo } from 'react'
import { dedupeRunTargets, planStateLabel, planTargetKey, planTargetLabel } from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { SearchInput, Segmented } from '../../ui/index.ts'
import { ChoiceSelect, type Choices } from '../parts/choice-select.tsx'
import { DateInput } from '../parts/date-input.tsx'
import type { PlansStore } from '../store/plans-store.ts'

const types: Choices = [
  ['all', '全部类型'],
  ['human', '个人待办'],
  ['agent', '智能体计划'],
]

/**
 * The labels come from the function that also names the state on a plan's row, so the two agree.
 */
const statuses: Choices = [
  ['all', '全部计划'],
  ...['draft', 'active', 'paused', 'done', 'archived'].map(status => [status, planStateLabel(status)] as const),
]

const views = [
  { value: 'list', label: '列表' },
  { value: 'day', label: '日' },
  { value: 'week', label: '周' },
  { value: 'month', label: '月' },
] as const

export function PlansToolbar({ page }: { page: PlansStore }) {
  const { filter, view, day } = useStore(page, ({ filter, view, day }) => ({ filter, view, day }))
  // The day field belongs to the calendar views alone. Clearing it gives an empty string, which is
  // not passed on, so the calendar keeps its last day.
  return (
    <div className="vrd-tools vrd-plans-tools">
      <SearchInput
        aria-label="搜索计划"
        placeholder="搜索计划"
        value={filter.search}
        onChange={({ target }) => page.narrow({ search: target.value })}
      />
      <ChoiceSelect
        aria-label="计划类型"
        value={filter.type}
        choices={types}
        onChoose={type => page.narrow({ type })}
      />
      <ChoiceSelect
        aria-label="计划状态"
        value={filter.status}
        choices={statuses}
        onChoose={status => page.narrow({ status })}
      />
      <PlaceFilters page={page} />
      <span className="vrd-spacer" />
      <Segmented aria-label="视图" value={view} options={views} onChange={view => page.show({ view })} />
      {view !== 'list' && (
        <DateInput
          aria-label="日历日期"
          value={day}
          onChange={({ target }) => target.value && page.show({ day: target.value })}
        />
      )}
    </div>
  )
}

function PlaceFilters({ page }: { page: PlansStore }) {
  const { snapshot, filter } = useStore(page)
  // This component is drawn again with each letter typed into the search; the list is worked out
  // anew only for another snapshot.
  const computers = useMemo(() => {
    // A plan can name a computer as the one that runs it or as the source of its condition. Both
    // count, so plans can still be filtered by a computer that is missing from the targets.
    const named = snapshot.items.flatMap(({ config }) => [config.execution_target, config.schedule.condition?.source])
    return dedupeRunTargets(snapshot.targets, named)
  }, [snapshot])
  // A chosen computer that is no longer listed has no projects, which leaves just the choice of
  // all of them.
  const projects = computers.find(it => planTargetKey(it) === filter.computer)?.projects ?? []
  return (
    <>
      <ChoiceSelect
        aria-label="执行电脑筛选"
        value={filter.computer}
        choices={[
          ['all', '全部电脑'],
          ...computers.map(it => [planTargetKey(it), planTargetLabel(it, computers)] as const),
        ]}
        onChoose={computer => page.narrow({ computer })}
      />
      {filter.computer !== 'all' && (
        <ChoiceSelect
          aria-label="项目筛选"
          value={filter.project}
          choices={[['all', '全部项目'], ...projects.map(({ id, name }) => [id, name || id] as const)]}
          onChoose={project => page.narrow({ project })}
        />
      )}
    </>
  )
}
