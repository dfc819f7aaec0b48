/*
 * Lists the jobs of the chosen project and, below the table, the detail of the one opened. Buttons
 * in a row call the store to open or cancel a job, and the detail and its file preview appear when
 * the store's state holds them. While the store is busy, the buttons that ask it for something are
 * disabled, but the detail can still be closed.
 */
import { isTerminalJobState, type SandboxJob } from '../../../common/components/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { useStore } from '../../base/index.ts'
import { FilePreviewHost } from '../../previews/index.ts'
import { Button, Card } from '../../ui/index.ts'
import { isBusy, type SandboxStore } from './sandbox-store.ts'

const sandboxJobStatusLabels: Record<string, string> = {
  preparing: '准备中',
  queued: '排队中',
  running: '运行中',
  succeeded: '已完成',
  failed: '失败',
  cancelled: '已停止',
  timeout: '超时',
}

/**
 * A status without a label is shown as it came, so a new one such as `paused` appears as that word
 * instead of a blank.
 */
const labelOf = (status: string) => sandboxJobStatusLabels[status] ?? status

export function JobsView({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  // The hint about an empty list waits for `listed` and for the store to be idle. Otherwise a list
  // that hasn't been read yet would be announced as empty.
  return (
    <div className="vrd-sandbox-application vrd-sandbox-jobs">
      <table className="vrd-table">
        <thead>
          <tr>
            <th>任务名称</th>
            <th>状态</th>
            <th>来源</th>
            <th>操作</th>
          </tr>
        </thead>
        <tbody>
          {state.jobs.map(job => (
            <JobRow key={job.id} store={store} job={job} disabled={isBusy(state)} />
          ))}
        </tbody>
      </table>
      {state.listed && state.jobs.length === 0 && !isBusy(state) && (
        <p className="vrd-app-hint">当前项目暂无任务。可以从应用目录提交任务。</p>
      )}
      <small>离开页面后任务继续运行。</small>
      <JobDetail store={store} />
    </div>
  )
}

function JobRow({ store, job, disabled }: { store: SandboxStore; job: SandboxJob; disabled: boolean }) {
  // Stopping is offered for jobs marked as owned that haven't reached a final state. A job that
  // waits for its stop to be confirmed keeps its status text and gets a suffix.
  return (
    <tr>
      <td>{job.name}</td>
      <td>
        {labelOf(job.status)}
        {job.cancelPending && ' · 停止待确认'}
      </td>
      <td>{job.owned ? '本桌面关联' : '共享任务'}</td>
      <td>
        <Button size="sm" disabled={disabled} onClick={() => store.openDetail(job)}>
          查看结果
        </Button>
        {job.owned && !isTerminalJobState(job.status) && (
          <Button size="sm" disabled={disabled} onClick={() => store.cancel(job)}>
            停止任务
          </Button>
        )}
      </td>
    </tr>
  )
}

/** The detail lies below a list of any length. */
const reveal = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' })

function JobDetail({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  const { detail, preview } = state
  if (!detail) return null
  // `stage` may be empty, in which case the job's status is shown in its place. Artifact sizes are
  // in bytes: 1536 reads "1.5 KiB".
  const { job, stage, inputs, artifacts } = detail
  // `reveal` is one constant function, so React calls it when an element appears or goes, not on
  // each render, and a refresh doesn't move the page. The preview is keyed by its path: another
  // file makes a new element, which is scrolled into view again.
  return (
    <Card ref={reveal} role="region" aria-label="任务详情" className="vrd-sandbox-detail">
      <div className="vrd-sandbox-line">
        <h2>{job.name}</h2>
        <Button size="sm" disabled={isBusy(state)} onClick={() => store.openDetail(job)}>
          刷新结果
        </Button>
        <Button size="sm" variant="ghost" onClick={() => store.closeDetail()}>
          关闭详情
        </Button>
      </div>
      <small>任务 ID：{job.id}</small>
      <small>阶段：{labelOf(stage || job.status)}</small>
      {inputs.map(({ name, size }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: one file may be two inputs.
        <small key={index}>
          输入：{name} · {size} 字节
        </small>
      ))}
      <h3>结果与日志文件</h3>
      {artifacts.map(({ id, name, status, size, ready }) => (
        <div key={id} className="vrd-sandbox-line">
          <p>
            {name} · {status} · {(size / KiB).toFixed(1)} KiB
          </p>
          <Button size="sm" disabled={isBusy(state) || !ready} onClick={() => store.openPreview(job, id)}>
            预览
          </Button>
        </div>
      ))}
      {artifacts.length === 0 && <small>服务尚未返回结果文件。运行日志在服务提供对应文件后显示。</small>}
      {preview && (
        <div key={preview.path} ref={reveal} className="vrd-pane vrd-sandbox-preview">
          <FilePreviewHost file={preview} />
        </div>
      )}
    </Card>
  )
}
