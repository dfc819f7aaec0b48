/*
 * Shows the entries of a task behind a toggle, one page at a time, with the actions each entry
 * allows. Opening, filtering and paging change the store's query, which starts a new read; ticking
 * the batch box or opening a message changes only what is on screen. Rows take their controls from
 * itemControls and send them through store.control together with the item, from which the store
 * works out whether one entry or the whole batch is meant.
 */
import {
  type CloudTransferItem,
  type CloudTransferSummary,
  transferItemsPageSize,
} from '../../../common/drive/index.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useStore } from '../../base/index.ts'
import { Button, Checkbox, Icon, Label } from '../../ui/index.ts'
import { NodeIcon } from '../nodes/node-icon.tsx'
import { Pager } from './pager.tsx'
import { itemTones } from './phase-marks.ts'
import { formatBinaryBytes, transferItemStateLabels } from './transfer-labels.ts'
import { itemControls, waitsForUser } from './transfer-rules.ts'
import type { TransferTasksStore } from './transfer-tasks-store.ts'

interface ItemsProps {
  store: TransferTasksStore
  task: CloudTransferSummary
}

/**
 * ItemPage is mounted only while the entries are open, the same flag that makes the store read
 * them. The filter button in the task's controls also opens this section, through showItems.
 */
export function TaskItems({ store, task }: ItemsProps) {
  const { itemsOpen, failuresOnly } = useStore(store)
  return (
    <>
      <div className="vrd-transfer-filter">
        <Button variant="ghost" size="sm" aria-expanded={itemsOpen} onClick={() => store.toggleItems()}>
          <Icon name={itemsOpen ? 'ChevronDown' : 'ChevronRight'} />
          {itemsOpen ? '收起明细' : '查看文件'}
        </Button>
        {itemsOpen && (
          <Label>
            <Checkbox checked={failuresOnly} onCheckedChange={ticked => store.showItems({ failuresOnly: ticked })} />
            只看待处理
          </Label>
        )}
      </div>
      {itemsOpen && <ItemPage store={store} task={task} />}
    </>
  )
}

function ItemPage({ store, task }: ItemsProps) {
  // The items stay those of the previous page until the new answer arrives, while itemOffset
  // changes at once.
  const { items, itemOffset, itemTotal, failuresOnly, appliesToAll } = useStore(store)
  // Number of the last entry on this page, counted from 1. With pages of 50, offset 50 and a total
  // of 51, it is min(100, 51) = 51, so the footer reads 51–51 / 51 and there is no next page. With
  // a total of 0 it is not above the offset, and the footer says there are no entries.
  const last = Math.min(itemOffset + transferItemsPageSize, itemTotal)
  // The batch box appears only if this very page holds a conflict and the task waits for the user.
  // Conflicts on other pages do not bring it up, though ticking it reaches them too.
  return (
    <>
      <div className="vrd-transfer-items">
        {waitsForUser(task) && items.some(({ phase }) => phase === 'conflict') && (
          <Label>
            <Checkbox checked={appliesToAll} onCheckedChange={ticked => store.setAppliesToAll(ticked)} />
            跳过 / 保留两份应用到本批所有同名冲突
          </Label>
        )}
        <ul aria-label="传输文件明细">
          {items.map(item => (
            <ItemRow key={item.seq} store={store} task={task} item={item} />
          ))}
        </ul>
        {items.length === 0 && <p>{failuresOnly ? '没有待处理的项目' : '正在整理文件清单…'}</p>}
      </div>
      <footer className="vrd-status-bar">
        <span>{last > itemOffset ? `${itemOffset + 1}–${last} / ${itemTotal} 项` : '没有项目'}</span>
        <Pager hasPrevious={itemOffset > 0} hasNext={last < itemTotal} onTurn={step => store.turnItemPage(step)} />
      </footer>
    </>
  )
}

/**
 * An entry with a message shows its state as a button that unfolds the reason; without one the
 * state is plain text. The store keeps a single expandedSeq, so unfolding one row folds up the one
 * open before. The reason is also tied to message, because a later read may take the message away
 * while the row still counts as expanded.
 */
function ItemRow({ store, task, item }: ItemsProps & { item: CloudTransferItem }) {
  const { seq, name, path, kind, size, sent, phase, message } = item
  const { busy, isExpanded } = useStore(store, state => ({ busy: state.busy, isExpanded: state.expandedSeq === seq }))
  const label = transferItemStateLabels[phase]
  // Empty while the task is running or finished, and then the row has no action area.
  const controls = itemControls(task, item)
  // Used only as the tooltip of a file's size; folders show no size.
  const hint = `已传输 ${formatBinaryBytes(sent)} / ${formatBinaryBytes(size)}`
  return (
    <li>
      <NodeIcon node={{ name, kind: kind === 'folder' ? 'folder' : 'file' }} />
      <span className="vrd-transfer-path" title={path}>
        <bdi>{withoutDirectionMarks(path)}</bdi>
      </span>
      <small className="vrd-transfer-size">
        {kind === 'file' && <span title={hint}>{formatBinaryBytes(size)}</span>}
      </small>
      <span className="vrd-transfer-state" data-tone={itemTones[phase]}>
        {phase === 'completed' && <Icon name="Check" size={14} />}
        {message ? (
          <button
            type="button"
            title={message}
            aria-label={`${path}：${label}，查看原因`}
            aria-expanded={isExpanded}
            onClick={() => store.toggleMessage(seq)}
          >
            {label}
          </button>
        ) : (
          label
        )}
      </span>
      {isExpanded && message && <small className="vrd-transfer-reason">{message}</small>}
      {controls.length > 0 && (
        <span className="vrd-transfer-actions">
          {controls.map(({ action, label }) => (
            <Button
              key={action}
              size="sm"
              variant={action === 'skip' ? 'ghost' : 'secondary'}
              disabled={busy}
              onClick={() => store.control(action, item)}
            >
              {label}
            </Button>
          ))}
        </span>
      )}
    </li>
  )
}
