/*
 * Lists one page of tasks as buttons, with phase and progress under the name, and marks the
 * selected one. A click goes to store.select and the pager to store.turnTaskPage; both start a new
 * read.
 */
import { transferTasksPageSize } from '../../../common/drive/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useStore } from '../../base/index.ts'
import { Icon, RowButton } from '../../ui/index.ts'
import { Pager } from './pager.tsx'
import { taskMarks } from './phase-marks.ts'
import { transferTaskStateLabels } from './transfer-labels.ts'
import type { TransferTasksStore } from './transfer-tasks-store.ts'

export function TaskList({ store }: { store: TransferTasksStore }) {
  // The list is read without a total, so a full page is taken to mean that another follows. If the
  // count is an exact multiple of the page size, the last turn leads to an empty page, from which
  // the pager still leads back because taskOffset is above 0.
  const { tasks, taskId, taskOffset } = useStore(store)
  return (
    <aside className="vrd-side" aria-label="传输批次">
      <div className="vrd-row-heading">
        <span>传输记录</span>
      </div>
      <div className="vrd-side-scroll">
        {tasks.map(({ id, name, phase, done, total }) => (
          <RowButton
            key={id}
            data-lines="2"
            mark={<Icon {...taskMarks[phase]} />}
            current={id === taskId}
            aria-pressed={id === taskId}
            onClick={() => store.select(id)}
          >
            <span title={name}>{withoutDirectionMarks(name)}</span>
            <small>{`${transferTaskStateLabels[phase]} · ${done.toLocaleString()} / ${total.toLocaleString()}`}</small>
          </RowButton>
        ))}
      </div>
      <Pager
        hasPrevious={taskOffset > 0}
        hasNext={tasks.length === transferTasksPageSize}
        onTurn={step => store.turnTaskPage(step)}
      />
    </aside>
  )
}
