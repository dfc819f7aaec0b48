/*
 * Puts the local task overview, the cloud computers, the read marks and billing together into one
 * popover. `aggregateRunningStatus` sorts the sessions of the first three into lists, which
 * EntryList renders, while billing goes past it to QuotaLine and MachineList. Every opening,
 * whether of a session, a web page or a computer, runs through `useOpening`, so that they share
 * one pending state and one error.
 */
import { useEffect } from 'react'
import {
  browserControlErrorText,
  browserControlTarget,
  cloudReadMarksOf,
  refreshTaskStatus,
  sendBrowserTaskControl,
  useAttempt,
  useOwnedStore,
  useStore,
  useTaskStatus,
  useTaskStatusFreshness,
} from '../../base/index.ts'
import { InlineError, RetryNotice } from '../../ui/index.ts'
import type { CloudSessionTarget } from '../client/index.ts'
import type { CloudComputersStore } from '../computers/cloud-computers-store.ts'
import { BillingStore } from './billing-store.ts'
import { EntryList } from './entry-list.tsx'
import { MachineList, QuotaLine } from './machine-list.tsx'
import { aggregateRunningStatus, type RunningStatusEntry } from './running-status.ts'
import { RunningStatusPopover } from './status-popover.tsx'
import { staleLineOf } from './status-texts.ts'
import './running-status.css'

interface RunningStatusPanelProps {
  cloud: CloudComputersStore
  anchorSelector: string
  /** Both return whether it was opened. If not, the panel stays. */
  onCloudSelect: (target: CloudSessionTarget) => Promise<boolean>
  onOpenComputer: (computerId: string) => Promise<boolean>
  onClose: () => void
}

/** What runs now and what needs the user, on this computer and on the cloud ones. */
export function RunningStatusPanel(props: RunningStatusPanelProps) {
  const { cloud, anchorSelector, onClose } = props
  const { revision } = cloud
  const overview = useTaskStatus(revision)
  const local = useTaskStatusFreshness(revision)
  const picture = useStore(cloud)
  const marks = useStore(cloudReadMarksOf(revision))
  // The store lives as long as the panel, so billing is polled only while the panel is open.
  const billing = useStore(useOwnedStore(() => new BillingStore(revision)))
  // `openComputer` is taken out because it wants an id and goes to MachineList. What remains is
  // just what EntryList expects, and is spread into each list.
  const { error, openComputer, ...actions } = useOpening(props, overview.identity)
  // `void` makes the effect return undefined; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void refreshTaskStatus(), [])

  const summary = aggregateRunningStatus({ overview, localStale: local.stale, picture, marks })
  const { running, completedUnread, attention, recent, machines } = summary
  // Both sources must have been read before a count is stated. Otherwise a 0 could mean that
  // nothing runs or that nothing is known yet.
  const loaded = local.loaded && picture.loaded
  const staleLine = staleLineOf(local.stale, picture.error, loaded)

  // The stale line may stem from either source, so both are read again. The read marks have their
  // own notice and retry.
  function retry() {
    cloud.refresh()
    void refreshTaskStatus()
  }

  return (
    <RunningStatusPopover anchorSelector={anchorSelector} onClose={onClose}>
      {loaded ? (
        <p>
          <b>{running.length}</b> 个会话执行中 · <b>{summary.readyComputers}</b> 台云端电脑已启动
        </p>
      ) : (
        <p>{staleLine ? '运行状态暂时不可用' : '正在读取运行状态…'}</p>
      )}
      {picture.computers.length > 0 && <QuotaLine {...billing} />}
      {staleLine && <RetryNotice onRetry={retry}>{staleLine}</RetryNotice>}
      {marks.error && <RetryNotice onRetry={() => cloudReadMarksOf(revision).retry()}>{marks.error}</RetryNotice>}
      <h3>执行中的会话 {running.length}</h3>
      {running.length === 0 && (
        <p className="vrd-running-note">
          {loaded ? '当前没有正在执行的会话' : staleLine ? '会话状态暂未读取' : '会话状态读取中'}
        </p>
      )}
      <EntryList {...actions} entries={running} />
      {completedUnread.length > 0 && <h3>已完成 · 未读 {completedUnread.length}</h3>}
      <EntryList {...actions} entries={completedUnread} />
      <h3>云端电脑 {machines.length}</h3>
      <MachineList
        machines={machines}
        picture={picture}
        billing={billing.value}
        disabled={actions.disabled}
        onOpen={openComputer}
      />
      {attention.length > 0 && <h3>需要处理 {attention.length}</h3>}
      <EntryList {...actions} entries={attention} />
      {recent.length > 0 && (
        <details>
          <summary>最近结果 {recent.length}</summary>
          <EntryList {...actions} entries={recent} />
        </details>
      )}
      {error && <InlineError>{browserControlErrorText(error)}</InlineError>}
    </RunningStatusPopover>
  )
}

/** One thing is opened at a time, and the panel closes once it is. */
function useOpening({ onCloudSelect, onOpenComputer, onClose }: RunningStatusPanelProps, identity: string) {
  const { pending, error, attempt } = useAttempt('暂时无法打开，请重试。')
  // The panel closes only if the work gives something truthy. A `false` from the callbacks leaves
  // it open without an error, and a rejection skips `onClose` too.
  const open = (work: () => Promise<unknown>) => attempt(async () => (await work()) && onClose())
  // A local task wins if an entry has both. With neither, the result is undefined, and the panel
  // stays open.
  const openEntry = async ({ local, cloud }: RunningStatusEntry) =>
    local
      ? sendBrowserTaskControl({ kind: 'openTask', identity, taskId: local.taskId, view: 'chat' })
      : cloud && onCloudSelect(cloud)
  // Whatever the reason for a rejection, the user is told this one text. It has to reject again,
  // since a plain return value would be taken for the outcome of opening.
  const failToManage = () => Promise.reject(new Error('电脑管理页暂时无法打开，请重试。'))
  return {
    error,
    disabled: pending,
    onOpen: (entry: RunningStatusEntry) => open(() => openEntry(entry)),
    // The parameter type is borrowed from `browserControlTarget`, so the two can't drift apart.
    onOpenPage: (page: Parameters<typeof browserControlTarget>[0]) =>
      open(() => sendBrowserTaskControl({ kind: 'open', identity, ...browserControlTarget(page) })),
    openComputer: (id: string) => open(() => onOpenComputer(id).catch(failToManage)),
  }
}
