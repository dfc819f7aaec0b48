/*
 * Turns the store's snapshot and filter into one list, or into a calendar with a list for each day
 * and another for unscheduled plans. ShownPlans defers the state and hands its parts to
 * FilteredPlans, which filters once for the whole view. Each day picks its plans from that result,
 * and PlanRows limits how many are drawn at first.
 */
import { memo, useDeferredValue, useMemo } from 'react'
import {
  type CalendarView,
  type CloudPlan,
  calendarDays,
  localInstant,
  planFallsOnDay,
} from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { EmptyState } from '../../ui/index.ts'
import { filterPlans, isUnscheduled, type PlanFilter } from '../store/plan-filter.ts'
import type { PlansStore, PlansView } from '../store/plans-store.ts'
import { PlanRows } from './plan-rows.tsx'
import { useCanCreate } from './use-can-create.ts'

interface ShownPlansProps {
  page: PlansStore
  items: CloudPlan[]
  filter: PlanFilter
  view: PlansView
  day: string
  today: string
  loaded: boolean
  /** Whether the service has ever said which plans there are. */
  isKnown: boolean
}

/** A month has 42 lists, which all grow in the same frame. */
const rowsAtATime = { list: 16, day: 16, week: 4, month: 1 }
/**
 * In the order of getDay, where 0 is Sunday.
 */
const weekdays = ['周日', '周一', '周二', '周三', '周四', '周五', '周六']

/** Drawn in the background, so that typing into the search never waits for a month. */
export function ShownPlans({ page }: { page: PlansStore }) {
  // In the urgent render this is still the old state, so the props below are unchanged and the
  // memoized FilteredPlans is skipped. The new state follows in a render that can be interrupted.
  const { snapshot, filter, view, day, today, loaded } = useDeferredValue(useStore(page))
  // The list of unscheduled plans stands where the full list does. Without the key, the number of
  // rows drawn in one view would carry over to the next.
  return (
    <FilteredPlans
      key={view}
      items={snapshot.items}
      isKnown={snapshot.at > 0}
      page={page}
      filter={filter}
      view={view}
      day={day}
      today={today}
      loaded={loaded}
    />
  )
}

const FilteredPlans = memo(function FilteredPlans({
  page,
  items,
  isKnown,
  filter,
  view,
  day,
  today,
  loaded,
}: ShownPlansProps) {
  // Moving to another day changes neither items nor filter, so nothing is filtered again.
  const plans = useMemo(() => filterPlans(items, filter), [items, filter])
  // The calendar shows these below its days; the list view has them among its other plans.
  const unscheduled = plans.filter(isUnscheduled)
  // If loading has ended but the service never answered, no empty state is drawn, because an empty
  // list does not then mean that there are no plans.
  return (
    <>
      {view !== 'list' && (
        <>
          <div className="vrd-plan-calendar" data-view={view}>
            {calendarDays(day, view).map(day => (
              <Day key={day} page={page} plans={plans} filter={filter} view={view} day={day} isToday={day === today} />
            ))}
          </div>
          {unscheduled.length > 0 && <h2>未安排时间 / 条件触发</h2>}
        </>
      )}
      <PlanRows
        page={page}
        plans={view === 'list' ? plans : unscheduled}
        filter={filter}
        shape="row"
        step={rowsAtATime.list}
      />
      {plans.length === 0 && (isKnown || !loaded) && (
        <EmptyState icon="Clock" heading={loaded ? '还没有计划' : '正在读取计划'}>
          <p>创建个人待办，或让智能体在指定电脑执行任务。</p>
        </EmptyState>
      )}
    </>
  )
})

interface DayProps extends Pick<ShownPlansProps, 'page' | 'filter' | 'day'> {
  plans: CloudPlan[]
  view: CalendarView
  isToday: boolean
}

/**
 * The days test the same plans independently, so a repeating plan can stand under several of them.
 */
function Day({ page, plans, filter, view, day, isToday }: DayProps) {
  return (
    <section>
      <CreateButton page={page} day={day} isToday={isToday} />
      <PlanRows
        page={page}
        plans={plans.filter(plan => planFallsOnDay(plan, day))}
        filter={filter}
        shape={view === 'day' ? 'row' : 'tile'}
        step={rowsAtATime[view]}
      />
    </section>
  )
}

/**
 * The heading of a day is itself the button that creates a plan on it. Cutting five characters
 * drops the year: 2030-01-15 reads 01-15.
 */
function CreateButton({ page, day, isToday }: Pick<DayProps, 'page' | 'day' | 'isToday'>) {
  return (
    <button
      type="button"
      className="vrd-plan-day"
      aria-label={`${day} 新建计划`}
      aria-current={isToday ? 'date' : undefined}
      disabled={!useCanCreate(page)}
      onClick={() => page.create(day)}
    >
      <b>{day.slice(5)}</b>
      <small>{isToday ? '今天' : weekdays[localInstant(day).getDay()]}</small>
      <span>＋ 新建计划</span>
    </button>
  )
}
