/*
 * Draws the table of projects with its filters, row actions and batch archiving. One
 * ManagerListStore, made by ProjectManagerList and handed to the filters and the rows, holds the
 * filter, the ticks, the summaries and the state of a batch. The projects themselves come from
 * page.projects and pass through shownProjects, which takes the list state, and then
 * useGradualList before they become rows. Row actions go to the list store or to page.projects,
 * and their results come back through the store subscriptions.
 */
import { memo } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Checkbox, NativeSelect, Notice, SearchInput } from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { isManageable } from '../projects/cloud-projects.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'
import { useGradualList } from '../projects/use-gradual-list.ts'
import { ManagerListStore, shownProjects, summaryOf } from './manager-list-store.ts'
import { useManagerProgress } from './use-manager-progress.ts'

/**
 * The cells in ProjectRow must follow this order. The names also serve as React keys, so they have
 * to differ from one another.
 */
const columns = ['选择', '项目', '位置', '会话 / 进展', '最近活动', '操作']

export function ProjectManagerList({ page }: { page: WorkspaceStore }) {
  const { projects, workbench, cloudOperations } = page
  const list = useOwnedStore(
    () => new ManagerListStore({ desktop: window.desktop, projects, workbench, cloudOperations }),
  )
  const state = useStore(list)
  const { entries } = useStore(projects)
  const organization = useStore(projects.organization)
  const { busy, error } = useManagerProgress(page)
  const cloudError = useStore(projects.computers, cloud => cloud.error)
  const { filter, batchRunning } = state
  // All that follows works on the rows handed back here: the ticks that count, the batch, the
  // neighbour for moving up and the text for an empty table.
  const shown = useGradualList(shownProjects(entries, state))
  // The store keeps ticks as keys. Matching them against the shown rows leaves out ticked projects
  // that the filter now hides, so the count and the batch agree with what the user sees.
  const ticked = shown.filter(({ key }) => state.ticked.includes(key))
  // Holds back changes while a batch or another request runs, and until the organization has been
  // read.
  const locked = batchRunning || busy || !organization.ready
  // The first of these that is not empty is shown. A failure also takes the place of the batch
  // message and turns the notice from a status into an alert.
  const failure = organization.error || error || cloudError || state.summariesError

  // Gives the key of the row above, or undefined where a project can't move up: in activity order,
  // in the first row, and where the row above differs in being pinned. With pinned A and B
  // followed by unpinned C, B gets the key of A, while A and C get undefined.
  function keyAbove(index: number): string | undefined {
    const above = shown[index - 1]
    return filter.order === 'manual' && above?.pinned === shown[index]?.pinned ? above?.key : undefined
  }

  return (
    <section className="vrd-pane vrd-project-manager" aria-label="项目管理">
      <header className="vrd-bar">
        <h1>项目</h1>
        <small className="vrd-bar-note">管理项目文件与会话。</small>
        <Button variant="ghost" disabled={batchRunning} onClick={() => page.closeManager()}>
          返回会话
        </Button>
        <Button variant="primary" disabled={locked} onClick={() => page.projectDialogs.startNew()}>
          新建项目
        </Button>
      </header>
      <div className="vrd-project-manager-body">
        <div className="vrd-tools vrd-project-filters">
          <Filters page={page} list={list} />
          {ticked.length > 0 && (
            <div className="vrd-selection vrd-project-batch">
              已选 {ticked.length} 项
              <Button size="sm" variant="ghost" disabled={locked} onClick={() => list.runBatch(ticked)}>
                {filter.archived ? '恢复所选' : '归档所选'}
              </Button>
            </div>
          )}
        </div>
        {(failure || state.batchMessage) && (
          <Notice flush role={failure ? 'alert' : 'status'} className="vrd-retry-notice">
            <span>{failure || state.batchMessage}</span>
            <Button size="sm" onClick={() => list.refresh()}>
              刷新项目
            </Button>
          </Notice>
        )}
        <div className="vrd-table-scroll vrd-project-manager-content vrd-project-table-scroll">
          <table className="vrd-table">
            <thead>
              <tr>
                {columns.map(name => (
                  <th key={name} scope="col">
                    {name}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {shown.map((project, index) => (
                <ProjectRow
                  key={project.key}
                  page={page}
                  list={list}
                  project={project}
                  keyAbove={keyAbove(index)}
                  locked={locked}
                />
              ))}
            </tbody>
          </table>
          {shown.length === 0 && (
            <p className="vrd-project-empty">{organization.ready ? '没有符合条件的项目' : '正在读取项目…'}</p>
          )}
        </div>
      </div>
    </section>
  )
}

/**
 * Each control sends only its own field to setFilter. All of them are disabled during a batch, so
 * the user can't change the selection's surroundings while it is being worked through.
 */
function Filters({ page, list }: { page: WorkspaceStore; list: ManagerListStore }) {
  // A computer's id is the value of its option, so the location filter holds either an id or one
  // of the fixed words 'all' and 'local'.
  const computers = useStore(page.projects.computers, cloud => cloud.computers.map(({ id, name }) => ({ id, name })))
  const { filter, batchRunning } = useStore(list)
  const { text, location, order, archived } = filter
  return (
    <>
      <SearchInput
        aria-label="搜索项目"
        placeholder="搜索名称或描述"
        value={text}
        disabled={batchRunning}
        onChange={event => list.setFilter({ text: event.target.value })}
      />
      <NativeSelect
        aria-label="项目位置"
        value={location}
        disabled={batchRunning}
        onChange={event => list.setFilter({ location: event.target.value })}
      >
        <option value="all">所有位置</option>
        <option value="local">本地</option>
        {computers.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </NativeSelect>
      <NativeSelect
        aria-label="项目排序"
        value={order}
        disabled={batchRunning}
        onChange={event => list.setFilter({ order: event.target.value === 'activity' ? 'activity' : 'manual' })}
      >
        <option value="manual">手动排序</option>
        <option value="activity">最近活动</option>
      </NativeSelect>
      <Button aria-pressed={archived} disabled={batchRunning} onClick={() => list.setFilter({ archived: !archived })}>
        {archived ? '查看活动项目' : '查看已归档'}
      </Button>
    </>
  )
}

interface ProjectRowProps {
  page: WorkspaceStore
  list: ManagerListStore
  project: SidebarProjectEntry
  /** Of the row before which it may be moved. */
  keyAbove: string | undefined
  /**
   * Disables the checkbox and the action buttons. The title button looks at batchRunning alone, so
   * a project can still be opened while a single request runs.
   */
  locked: boolean
}

/**
 * With memo, a row is drawn again only when its props change or its own selection from the list
 * store does. The neighbour is passed as a key and not as an entry, so an unchanged neighbour
 * compares as equal.
 */
const ProjectRow = memo(function ProjectRow({ page, list, project, keyAbove, locked }: ProjectRowProps) {
  const { key, name, pinned, archived } = project
  // An archived project gets no summary, so its session count and last activity show as a dash.
  // Where there is a summary, its lastActivityAt counts seconds and is multiplied by 1000 for
  // Date; a zero also shows as a dash.
  const { summary, ticked, batchRunning } = useStore(list, state => ({
    summary: archived ? undefined : summaryOf(project, state.summaries),
    ticked: state.ticked.includes(key),
    batchRunning: state.batchRunning,
  }))
  const manageable = isManageable(project)
  // Two running sessions and one waiting read '2 运行 · 1 待输入'. Without a summary the text says that
  // an update is still to come.
  const progress = summary ? `${summary.runningCount} 运行 · ${summary.waitingCount} 待输入` : '待更新'
  // The row's action buttons are all made here, so locked disables them together. The argument
  // possible adds a condition of one button, such as a row above for moving up or a manageable
  // project for archiving, and title can tell the user why it is not met.
  const action = (label: string, onClick: () => unknown, possible = true, title?: string) => (
    <Button size="sm" variant="ghost" title={title} disabled={locked || !possible} onClick={onClick}>
      {label}
    </Button>
  )

  return (
    <tr>
      <td>
        <Checkbox
          aria-label={`选择 ${name}`}
          checked={ticked}
          disabled={locked}
          onCheckedChange={checked => list.tick(project, checked)}
        />
      </td>
      <td>
        <button
          type="button"
          className="vrd-project-title"
          disabled={batchRunning}
          onClick={() => page.showManager(key)}
        >
          {pinned ? `★ ${name}` : name}
        </button>
        <small>{project.description || '暂无描述'}</small>
      </td>
      <td title={project.subtitle}>
        <small>{project.subtitle}</small>
      </td>
      <td>
        {summary?.sessionCount ?? '—'}
        <small>{archived ? '已归档' : progress}</small>
      </td>
      <td>{summary?.lastActivityAt ? new Date(summary.lastActivityAt * 1000).toLocaleDateString('zh-CN') : '—'}</td>
      <td>
        {action(pinned ? '取消置顶' : '置顶', () => list.togglePin(project))}
        {action('上移', () => keyAbove && page.projects.moveBefore(key, keyAbove), keyAbove !== undefined)}
        {action(
          archived ? '恢复' : '归档',
          () => list.toggleArchived(project),
          manageable,
          manageable ? undefined : '云端电脑离线或尚未支持项目管理',
        )}
      </td>
    </tr>
  )
})
