/*
 * Lets the user set, replace or cancel the time at which a computer stops by itself. The dialog
 * keeps just the typed minutes; the plan, the request under way and its outcome come from
 * `ShutdownStore`, which goes on polling while the dialog is open. Both the presets and the number
 * field write the same text, which is parsed on each render and handed to `submit`. Saving passes
 * the minutes and cancelling passes null.
 */
import { useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
  Input,
  Notice,
  Segmented,
} from '../../ui/index.ts'
import { parseMinutes, type ShutdownDependencies, ShutdownStore } from './shutdown-store.ts'
import { shutdownSummaryText, shutdownTimeText } from './shutdown-texts.ts'

/**
 * The values are strings because they are compared with the text of the number field: typing 30
 * also selects the second preset.
 */
const presets = [
  { value: '15', label: '15 分钟' },
  { value: '30', label: '30 分钟' },
  { value: '60', label: '1 小时' },
  { value: '120', label: '2 小时' },
  { value: '240', label: '4 小时' },
]

/**
 * `onClose` is split off because the store has no use for it; nothing in it closes the dialog
 * after a change.
 */
export function ScheduledShutdownDialog({ onClose, ...dependencies }: ShutdownDependencies & { onClose: () => void }) {
  const shutdown = useOwnedStore(() => new ShutdownStore(dependencies))
  const { computer, live, submitting, request, outcome, error } = useStore(shutdown)
  // Polling leaves this text alone, so a read that brings a new plan doesn't overwrite what the
  // user is typing.
  const [text, setText] = useState('60')
  const plan = computer.shutdown
  // Whole minutes from 1 to 1440, so `90` gives 90 while an empty text, `0`, `1.5` and `1441` give
  // undefined. The preview adds them to the server's clock: a `server_time` of 1000 and 60 minutes
  // make 1000 + 3600 = 4600.
  const minutes = parseMinutes(text)
  // In this state the primary button works even if the text is invalid, because `submit` sends the
  // held request and ignores its argument.
  const retryWaits = request !== undefined && !submitting
  // The inputs stay locked while a retry waits, since a changed number would not be sent.
  // `mayChange` also needs a successful last read and the epoch the dialog opened with.
  const locked = submitting || retryWaits || !shutdown.mayChange
  const isScheduled = plan?.status === 'scheduled' && Boolean(plan.stop_at ?? plan.confirmed_stop_at)

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>定时关机</DialogTitle>
          <DialogDescription>{computer.name}</DialogDescription>
        </DialogHeader>
        <Notice icon="Clock">
          <span>{shutdownSummaryText(computer)}</span>
          {plan?.pending && <small>修改或取消以云端确认后的结果为准</small>}
        </Notice>
        <fieldset className="vrd-shutdown-minutes" disabled={locked}>
          <legend>多久后关机</legend>
          <Segmented aria-label="常用时长" value={text} options={presets} onChange={setText} />
          <div>
            自定义
            <Input
              type="number"
              aria-label="关机等待分钟"
              min={1}
              max={1440}
              step={1}
              value={text}
              onChange={event => setText(event.target.value)}
            />
            分钟
          </div>
          <small>
            可设置 1 分钟至 24 小时
            {minutes && plan && `，约 ${shutdownTimeText(plan.server_time + minutes * 60)} 关机`}
          </small>
        </fieldset>
        <small>
          到时会结束这台电脑上的所有任务，停止运行计费并释放 CPU 和内存。已保存的项目文件保留。
          <br />
          退出 VRD 后仍会生效；再次启动电脑时，需要重新设置。
        </small>
        {live && !shutdown.mayChange && <p role="status">这台电脑当前无法修改定时关机，请先确认电脑处于运行状态。</p>}
        {live === false && <p role="status">云端状态暂未更新，正在重新连接…</p>}
        {outcome === 'applied' && <p role="status">设置已生效。</p>}
        {outcome === 'submitted' && plan?.pending && <p role="status">已提交，正在等待云端电脑确认。</p>}
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          {isScheduled && (
            <Button variant="ghost" disabled={locked} onClick={() => shutdown.submit(null)}>
              取消定时关机
            </Button>
          )}
          <Button variant="secondary" onClick={onClose}>
            关闭
          </Button>
          <Button
            variant="primary"
            disabled={!retryWaits && (locked || !minutes)}
            onClick={() => shutdown.submit(minutes ?? null)}
          >
            {submitting ? '正在提交…' : retryWaits ? '重试原操作' : '保存设置'}
          </Button>
        </DialogFooter>
        <CloseButton label="关闭定时关机" data-slot="dialog-close" onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
