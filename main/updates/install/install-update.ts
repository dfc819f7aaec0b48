import { DesktopError, hasCode } from '../../../common/errors/index.ts'
import type { UpdateState } from '../../../common/updates/index.ts'
import type { Shell } from '../../../shell/index.ts'
import type { AccountSwitch } from '../../account/index.ts'
import { type DesktopCore, stopDesktop } from '../../core/index.ts'
import type { UpdateRelease } from '../feed/update-release.ts'
import { notReady, type Updater } from '../updater/updater.ts'
import type { UpdateInstallTransaction } from './install-transaction.ts'
import { manualInstallTexts } from './manual-install-texts.ts'
import type { UpdateHelper } from './update-helper.ts'

export interface InstallDependencies
  extends Pick<DesktopCore, 'shell' | 'state' | 'presence' | 'closeConfirmation' | 'shutdown' | 'startupTimers'> {
  updater: Updater
  installTransaction: UpdateInstallTransaction
  accountSwitch: Pick<AccountSwitch, 'steps'>
  isPackaged: boolean
}

const installingPlatforms = ['darwin', 'win32', 'linux']

/** Unlike a shutdown these can be taken back: what they close opens again at its next use. */
const stoppingSteps = [
  'pause-plan-scheduler',
  'close-sessions',
  'close-single-task',
  'stop-sandbox-tool',
  'stop-sandbox-jobs',
  'flush-research-groups',
  'flush-drafts',
  'stop-runtime-check',
] as const

/** Lets the request's result reach the window. */
const quitDelayMs = 100

/** From the user's wish to the end of the application. Until the helper has started, any failure leaves it running. */
export async function installUpdate(dependencies: InstallDependencies): Promise<UpdateState> {
  const { shell, state, presence, closeConfirmation, updater } = dependencies
  if (updater.state.phase !== 'ready') throw notReady()
  if (!(await askToInstall(shell, updater.state))) return updater.state
  // Some unsaved work lives only in the page, as at every quit.
  if (!(await closeConfirmation.confirmCloseWithWindow())) return updater.state
  if (state.isShuttingDown) throw new DesktopError('BUSY', '更新正在进行。')
  state.updating = true
  presence.setPhase('updating')
  try {
    const canInstall = installingPlatforms.includes(shell.app.platform)
    return await updater.confirm(canInstall, (release, installer) => install(dependencies, release, installer))
  } finally {
    endUpdating(dependencies)
  }
}

/** The user may have asked to quit meanwhile, and that question must not be called off. */
function endUpdating({ state, presence }: InstallDependencies): void {
  state.updating = false
  if (presence.presence().phase === 'updating') presence.setPhase('running')
}

async function askToInstall({ dialogs }: Shell, { channel, version }: UpdateState): Promise<boolean> {
  const isStable = channel === 'stable'
  const button = await dialogs.showMessageBox({
    type: 'question',
    title: '更新 Virelo Desktop',
    message: isStable ? `安装稳定版 ${version} 并重启？` : `更新到 ${version} 并重启？`,
    detail: '当前任务与后台终端将停止，历史与本地工作区保留。新版启动失败时会尝试恢复原版本。',
    buttons: ['稍后', isStable ? '安装稳定版并重启' : '更新并重启'],
  })
  return button === 1
}

async function install(dependencies: InstallDependencies, release: UpdateRelease, installer: string): Promise<string> {
  const { shell, startupTimers } = dependencies
  const helper = await prepareInPlace(dependencies, release, installer)
  if (!helper) {
    // Nothing gets stopped, so the window's requests needn't wait for the user's answer.
    endUpdating(dependencies)
    return offerManualInstallation(shell, installer)
  }
  await stopWorkAndStart(dependencies, helper)
  startupTimers.close()
  // The helper waits for this process to end, so it ends even after a shutdown that has failed.
  await stopDesktop(dependencies).finally(() => setTimeout(() => shell.app.quit(), quitDelayMs))
  return '当前任务已停止，正在退出并安装目标版本。'
}

/** Returns nothing where the application can't be replaced as it lies. */
async function prepareInPlace(dependencies: InstallDependencies, release: UpdateRelease, installer: string) {
  if (!dependencies.isPackaged) return undefined
  try {
    return await dependencies.installTransaction.prepare(release, installer)
  } catch (error) {
    if (hasCode(error, 'MANUAL_INSTALL_REQUIRED')) return undefined
    throw error
  }
}

async function stopWorkAndStart(
  { accountSwitch: { steps } }: InstallDependencies,
  helper: UpdateHelper,
): Promise<void> {
  try {
    await steps.run(stoppingSteps, { confirmStops: true })
    await helper.start('install')
  } catch (error) {
    await helper.cancel()
    await steps.run(['resume-plan-scheduler'])
    throw error
  }
}

async function offerManualInstallation({ app, dialogs, system }: Shell, installer: string): Promise<string> {
  const { instructions, opened } = manualInstallTexts(app.platform)
  const button = await dialogs.showMessageBox({
    type: 'info',
    message: '当前位置需要手动安装',
    detail: instructions,
    buttons: ['稍后', '打开安装包'],
  })
  if (button !== 1) return '已保留下载的更新，稍后可以继续安装。'
  await system.openPath(installer).catch(() => {
    throw new DesktopError('OPEN_INSTALLER_FAILED', '无法打开安装包，请重试。')
  })
  return opened
}
