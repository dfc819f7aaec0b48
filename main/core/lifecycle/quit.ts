import { toDesktopError } from '../../../common/errors/index.ts'
import type { Preventable } from '../../../shell/index.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { logEvent } from '../log.ts'

const hurriedShutdownLimitMs = 4000

type FinalPhase = 'quitting' | 'osEnding'

export type StopDependencies = Pick<DesktopCore, 'shell' | 'state' | 'presence' | 'shutdown'>

/** The first quit is held back for the questions and the ordered shutdown, which then quits again. */
export function handleBeforeQuit(core: DesktopCore, event: Preventable): void {
  const { shell, state, presence, shutdown } = core
  if (shutdown.isRunning) {
    // An impatient second quit must not cut off what the stores are still writing.
    event.preventDefault()
    limitShutdown(core)
    return
  }
  if (state.quitting) return
  event.preventDefault()
  // A quit that joins a pending one would report its failure a second time.
  if (presence.presence().phase !== 'running') return
  presence
    .requestQuit({ confirm: () => confirmQuit(core), stop: () => stopDesktop(core), finish: () => shell.app.quit() })
    .catch(error => reportFailedQuit(core, error))
}

/** Closes the gate and stops every service, without a question. The caller ends the process. */
export function stopDesktop(
  { state, presence, shutdown }: StopDependencies,
  phase: FinalPhase = 'quitting',
): Promise<void> {
  state.quitting = true
  if (presence.presence().phase !== phase) presence.setPhase(phase)
  return shutdown.shutdownServices()
}

/** The system waits for nobody: no questions, and the services get a few seconds. */
export async function endWithSystem(core: StopDependencies): Promise<void> {
  const stopped = stopDesktop(core, 'osEnding')
  limitShutdown(core)
  await stopped.catch(logShutdownFailure)
  core.shell.app.quit()
}

/** For when somebody waits for the end: a service that hangs would keep them waiting for good. */
export function limitShutdown({ shell, shutdown }: StopDependencies): void {
  const limit = setTimeout(() => shell.app.exit(0), hurriedShutdownLimitMs)
  const lift = () => clearTimeout(limit)
  shutdown.shutdownServices().then(lift, lift)
}

async function confirmQuit({ shell, mainWindow, closeConfirmation, runningWork }: DesktopCore): Promise<boolean> {
  if (!(await closeConfirmation.confirmCloseWithWindow())) return false
  const labels = await runningWork.labels()
  if (labels.length === 0 || !mainWindow.current) return true
  const button = await shell.dialogs.showMessageBox({
    type: 'question',
    title: '退出 Virelo',
    message: '仍有任务正在进行，确认退出？',
    detail: `退出会停止本机任务和协作消息提醒。关闭窗口可让它们继续运行。\n${labels.join('、')}`,
    buttons: ['继续运行', '退出 Virelo'],
  })
  return button === 1
}

async function reportFailedQuit({ shell, state }: DesktopCore, error: unknown): Promise<void> {
  logShutdownFailure(error)
  if (!state.quitting) return
  await shell.dialogs
    .showMessageBox({
      type: 'warning',
      message: '退出时部分服务未能正常收尾',
      detail: '已保存的历史仍保留。重新打开应用后，请核对任务状态。',
      buttons: ['退出 Virelo'],
    })
    .catch(logShutdownFailure)
  shell.app.quit()
}

export function logShutdownFailure(error: unknown): void {
  const steps = error instanceof AggregateError ? error.errors.map(failure => failure.message) : undefined
  logEvent('desktop-shutdown-failed', { code: toDesktopError(error).code, steps })
}
