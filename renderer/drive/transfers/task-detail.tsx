/*
 * Renders the chosen task from top to bottom: name and phase, figures, message, missing space,
 * controls and entries. The task comes in as a prop from the dialog, so these parts change when
 * the store has read the list again. What can be done with it is decided by taskControls, and
 * clicks go to the store, whose busy flag locks the buttons until the answer is in.
 */
import type { CloudTransferControl, CloudTransferSummary } from '../../../common/drive/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useStore } from '../../base/index.ts'
import { Button, type ButtonProps, Icon, Notice } from '../../ui/index.ts'
import { taskMarks } from './phase-marks.ts'
import { TaskItems } from './task-items.tsx'
import { formatBinaryBytes, transferTaskStateLabels } from './transfer-labels.ts'
import { percentOf, taskControls } from './transfer-rules.ts'
import type { TransferTasksStore } from './transfer-tasks-store.ts'

interface TaskProps {
  store: TransferTasksStore
  task: CloudTransferSummary
}

/**
 * Controls draws an action that is missing here as secondary.
 */
const variants: Partial<Record<CloudTransferControl, ButtonProps['variant']>> = { resume: 'primary', cancel: 'ghost' }

export function TaskDetail({ store, task }: TaskProps) {
  return (
    <section className="vrd-pane vrd-transfer-task">
      <header>
        <div>
          <h3 title={task.name}>{withoutDirectionMarks(task.name)}</h3>
          <small>保存至 · {task.destinationName || '云盘'}</small>
        </div>
        <span className="vrd-badge" data-tone={taskMarks[task.phase].tone} role="status">
          {transferTaskStateLabels[task.phase]}
        </span>
      </header>
      <Overview task={task} />
      {task.phase !== 'scanning' && <progress aria-label="传输完成进度" max={100} value={percentOf(task)} />}
      {task.message && <p className="vrd-transfer-message">{task.message}</p>}
      <Shortfall task={task} />
      <Controls store={store} task={task} />
      <TaskItems store={store} task={task} />
    </section>
  )
}

/**
 * During the scan only the counts and bytes found so far are shown, with no percentage, and
 * TaskDetail leaves out the progress bar as well. In the other phases the percentage counts
 * entries, not bytes, so it can differ from the ratio of sent to total bytes beside it.
 */
function Overview({ task }: Pick<TaskProps, 'task'>) {
  const { files, folders, done, total, skipped, sent, bytes } = task
  return (
    <section className="vrd-transfer-overview" aria-label="传输概况">
      <span>{`${files.toLocaleString()} 文件 · ${folders.toLocaleString()} 文件夹`}</span>
      {task.phase === 'scanning' ? (
        <>
          <span>{formatBinaryBytes(bytes)}</span>
          <b role="status">
            <Icon name="LoaderCircle" size={14} spin />
            正在扫描…
          </b>
        </>
      ) : (
        <>
          <span title={skipped > 0 ? `已跳过 ${skipped} 项` : undefined}>
            {`已完成 ${done.toLocaleString()} / ${total.toLocaleString()}`}
            {skipped > 0 && ` · 跳过 ${skipped.toLocaleString()}`}
          </span>
          <span>{`已传输 ${formatBinaryBytes(sent)} / ${formatBinaryBytes(bytes)}`}</span>
          <b>{percentOf(task)}%</b>
        </>
      )}
    </section>
  )
}

/**
 * The three figures may be absent from a task and then count as 0. Only shortfallBytes decides
 * whether the notice appears: with 1536 it says that 1.5 KiB are missing, whatever the other two
 * hold.
 */
function Shortfall({ task: { shortfallBytes = 0, requiredBytes = 0, availableBytes = 0 } }: Pick<TaskProps, 'task'>) {
  if (shortfallBytes === 0) return null
  const shortfall = formatBinaryBytes(shortfallBytes)
  const required = formatBinaryBytes(requiredBytes)
  const available = formatBinaryBytes(availableBytes)
  return (
    <Notice tone="warning" icon="CircleAlert">
      {`还差 ${shortfall} 空间。本次需要 ${required}，当前可用 ${available}。可在文件明细中移除部分项目后继续。`}
    </Notice>
  )
}

function Controls({ store, task }: TaskProps) {
  // Busy belongs to the store and not to one button, so a running request disables the whole row.
  const busy = useStore(store, state => state.busy)
  const controls = taskControls(task)
  // Keyed by label, since taskControls has two offers with the action cancel: one stops a task,
  // the other retries the cleanup of a cancelled one.
  const button = ({ action, label }: (typeof controls)[number]) => (
    <Button key={label} variant={variants[action] ?? 'secondary'} disabled={busy} onClick={() => store.control(action)}>
      {label}
    </Button>
  )
  // Cancelling is filtered out of the first group and drawn after the spacer, apart from the rest.
  // The button with the failure count sends no control; it opens the entries with the filter on,
  // and shows in whatever phase a task with failures is.
  return (
    <div className="vrd-transfer-controls">
      {controls.filter(({ action }) => action !== 'cancel').map(button)}
      {task.failed > 0 && (
        <Button variant="ghost" disabled={busy} onClick={() => store.showItems({ failuresOnly: true })}>
          {task.failed.toLocaleString()} 项待处理
        </Button>
      )}
      <span className="vrd-spacer" />
      {controls.filter(({ action }) => action === 'cancel').map(button)}
    </div>
  )
}
