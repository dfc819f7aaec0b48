/*
 * Puts the sandbox page together: toolbar, error and warning notices, one of two views, and the
 * dialogs. The page owns a store and passes it down, and the parts read their state from it and
 * call it back. Effects tie the store's work to the page being active, and polling for jobs to the
 * jobs view as well. The page also registers a guard, through which unsaved form changes can be
 * asked about and discarded.
 */
import { useEffect } from 'react'
import { ErrorReportNotice, useAppGuard, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, EmptyState, NativeSelect, Notice, Segmented } from '../../ui/index.ts'
import type { AppPageProps } from '../apps/app-catalog.ts'
import { AppsView } from './apps-view.tsx'
import { JobsView } from './jobs-view.tsx'
import { AssetPicker, SubmissionDialog } from './sandbox-dialogs.tsx'
import { hasChanges } from './sandbox-form.ts'
import { isBusy, SandboxStore, type SandboxView } from './sandbox-store.ts'
import './sandbox.css'

const views: { value: SandboxView; label: string }[] = [
  { value: 'apps', label: '应用目录' },
  { value: 'jobs', label: '任务记录' },
]

export function SandboxApplication({ projectId, ...page }: AppPageProps) {
  // Settled before `SandboxPage` is drawn, so its hooks can rely on a project id and needn't be
  // called conditionally.
  if (projectId === undefined) return <EmptyState icon="Folder" heading="未选择项目" />
  return <SandboxPage localProjectId={projectId} {...page} />
}

function SandboxPage({
  localProjectId,
  active,
  openRequest,
  registerGuard,
}: AppPageProps & { localProjectId: string }) {
  const store = useOwnedStore(
    () => new SandboxStore({ desktop: window.desktop, localProjectId, confirm: question => window.confirm(question) }),
  )
  const state = useStore(store)
  // This `projectId` is the sandbox project chosen in the toolbar, not the `localProjectId` of the
  // desktop project.
  const { view, projectId, error, uncertain } = state
  // Reads `store.state` when asked, not the state of the last render, so the answer includes the
  // latest edit.
  useAppGuard(registerGuard, { hasChanges: () => hasChanges(store.state.form), discard: () => store.discardForm() })
  // What `activate` returns is the effect's cleanup: it runs when the page turns inactive or is
  // removed.
  useEffect(() => (active ? store.activate() : undefined), [store, active])
  useEffect(
    () => (active && projectId && view === 'jobs' ? store.pollJobs() : undefined),
    [store, active, projectId, view],
  )
  useEffect(() => {
    const section = openRequest?.section
    // Other sections are ignored and leave the view as it is. The effect depends on the request
    // object, so a new request for the same section switches back even if the user has moved on
    // since.
    if (section === 'apps' || section === 'jobs') store.showView(section)
  }, [store, openRequest])

  return (
    <section className="vrd-pane vrd-sandbox" aria-label="沙盒应用">
      <Toolbar store={store} />
      {error && (
        <ErrorReportNotice role="alert" flush noticeKey={error} onDismiss={() => store.dismissError()}>
          {error}
          <Button size="sm" disabled={isBusy(state)} onClick={() => store.reload()}>
            重新读取状态
          </Button>
        </ErrorReportNotice>
      )}
      {uncertain > 0 && (
        <Notice flush tone="warning" icon="CircleAlert">
          有 {uncertain} 次提交尚未确认。请刷新对应项目核对，应用不会自动重复提交或重复计费。
        </Notice>
      )}
      {view === 'apps' ? <AppsView store={store} /> : <JobsView store={store} />}
      {active && <AssetPicker store={store} />}
      {active && <SubmissionDialog store={store} />}
    </section>
  )
}

function Toolbar({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  const { view, projects, projectId } = state
  // Locks the project choice and the refresh, but not the view switch, so the user can look at the
  // other view during a request.
  const busy = isBusy(state)
  return (
    <div className="vrd-tools">
      <Segmented aria-label="沙盒视图" options={views} value={view} onChange={next => store.showView(next)} />
      {view === 'jobs' && (
        <Button disabled={busy || !projectId} onClick={() => store.refreshJobs()}>
          刷新任务
        </Button>
      )}
      <small role="status">{busy && '正在连接 沙盒应用…'}</small>
      {/* In the place of the agent's sandbox settings. */}
      <Button variant="ghost" disabled title="Server 2.0 暂不提供沙盒服务">
        沙盒维护中
      </Button>
      <small className="vrd-sandbox-shared">与 VL 网页共用项目、任务与结果</small>
      <NativeSelect
        aria-label="当前项目"
        value={projectId}
        disabled={busy}
        onChange={event => store.chooseProject(event.target.value)}
      >
        <option value="">选择项目</option>
        {projects.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </NativeSelect>
    </div>
  )
}
