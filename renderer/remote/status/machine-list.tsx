/*
 * Renders the cloud computers of the status panel and the line about their quota. Two sources meet
 * in the list: the running machines come from the aggregated status, and billing adds notes to
 * them by computer id. Billing alone also yields the paragraphs about computers that were stopped
 * for a stated reason, so these appear even when no machine is listed.
 */
import { Button, Icon } from '../../ui/index.ts'
import type { CloudBillingSnapshot } from '../client/index.ts'
import type { CloudPicture } from '../computers/cloud-picture.ts'
import type { RunningStatusMachine } from './running-status.ts'
import { billingNoteOf, quotaTimeText, stopReasonText } from './status-texts.ts'

interface MachineListProps {
  machines: RunningStatusMachine[]
  picture: CloudPicture
  billing: CloudBillingSnapshot | undefined
  disabled: boolean
  onOpen: (computerId: string) => void
}

export function MachineList({ machines, picture, billing, disabled, onOpen }: MachineListProps) {
  // Without billing, the machines are still listed, just without notes or stop reasons.
  const billed = billing?.computers ?? []
  // Used only when no machine is listed. A loaded picture wins over an error, since an empty list
  // is then a fact; otherwise the text says whether reading failed or is still going on.
  const none = picture.loaded ? '当前没有已启动的云端电脑' : picture.error ? '电脑状态暂未读取' : '电脑状态读取中'
  return (
    <>
      {machines.length === 0 && <p className="vrd-running-note">{none}</p>}
      <ul>
        {machines.map(({ computer: { id, name }, label }) => {
          // May find nothing, as billing is read on its own schedule; the row then has no note.
          const bill = billed.find(({ computer_id }) => computer_id === id)
          const note = bill && billingNoteOf(bill)
          return (
            <li key={id} className="vrd-row" data-lines="2">
              <span className="vrd-row-mark">
                <Icon name="Cloud" />
              </span>
              <span className="vrd-row-text">
                <span>{name}</span>
                <small>{picture.staleComputerIds.includes(id) ? `上次状态 · ${label}` : label}</small>
                {note && <small>{note}</small>}
              </span>
              <span className="vrd-row-value">
                <Button size="sm" aria-label={`设置 ${name}`} disabled={disabled} onClick={() => onOpen(id)}>
                  设置
                </Button>
              </span>
            </li>
          )
        })}
      </ul>
      {billed.map(
        ({ computer_id, name, state, stop_reason }) =>
          state === 'stopped' &&
          stop_reason && (
            <p key={computer_id} className="vrd-running-stopped">
              {name}
              <br />
              <small>{stopReasonText(stop_reason)}，已停止。已保存文件保留。</small>
            </p>
          ),
      )}
    </>
  )
}

/**
 * Both lines can show together: a failed poll in BillingStore sets `hasFailed` and keeps the last
 * value. An hourly quota of 0 hides the estimate but not the note about syncing.
 */
export function QuotaLine({ value, hasFailed }: { value?: CloudBillingSnapshot; hasFailed: boolean }) {
  return (
    <>
      {value && value.hourly_quota_units !== 0 && (
        <p className="vrd-running-note">
          {value.mode === 'shadow'
            ? '内部计量验证'
            : `当前全部云电脑，正常额度约可用 ${quotaTimeText(value.estimated_seconds)}`}
          <br />
          智能体对话也会消耗额度
        </p>
      )}
      {hasFailed && <p className="vrd-running-note">额度同步中</p>}
    </>
  )
}
