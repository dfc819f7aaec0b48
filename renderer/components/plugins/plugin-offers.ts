/*
 * Turns the stored state of one component into plain data for its detail panel: a main action, a
 * progress bar, facts, a message and further actions. A caller enters through one lookup by id,
 * which hands the state and platform to the builder for that component. The builders first reduce
 * the status to a few flags and then derive labels and disabled marks from them. Nothing is stored
 * or sent here: an action is itself a request with a label added, so it can go to the plugin store
 * as it is.
 */
import { isBusyPhase } from '../../../common/components/index.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import type { PluginId, PluginRequest, PluginState } from './plugin-store.ts'

export type PluginAction = PluginRequest & { label: string; disabled: boolean }

/** What the detail panel shows of a component in one state. */
interface PluginOffer {
  /**
   * Left out for office and science once they are ready, as nothing remains to install.
   */
  main?: PluginAction
  /**
   * An undefined `max` means that the total size isn't known yet.
   */
  progress?: { label: string; value: number; max: number | undefined }
  facts: [name: string, value: string][]
  message: string
  further: PluginAction[]
}

export function offerFor(id: PluginId, state: PluginState, platform: string): PluginOffer {
  return { office: officeOffer, blender: blenderOffer, science: scienceOffer }[id](state, platform)
}

function officeOffer({ status, isActing }: PluginState): PluginOffer {
  const id = 'office'
  const { phase, bytes, installedBytes, downloaded = 0, active = 0 } = status ?? {}
  // Active use counts as busy, so a ready office component with `active` 1 can be neither verified
  // nor removed.
  const isBusy = isActing || isBusyPhase(status) || active > 0
  // Until a first status arrives nothing is known about the component, so it can't be acted on.
  const disabled = !status || isBusy || phase === 'unavailable'
  return {
    main: phase === 'ready' ? undefined : { id, ...preparation('安装', isBusy, phase === 'error'), disabled },
    progress: phase === 'downloading' ? { label: 'Office 下载进度', value: downloaded, max: bytes } : undefined,
    facts: [
      ['下载大小', sizeText(bytes)],
      ['安装大小', sizeText(installedBytes)],
      ['来源', 'LibreOffice'],
    ],
    message: status?.message ?? '',
    further: [
      { id, action: 'verify', label: '重新校验', disabled },
      { id, action: 'remove', label: '移除', disabled: isBusy || phase !== 'ready' },
    ],
  }
}

function blenderOffer({ status, isActing }: PluginState, platform: string): PluginOffer {
  const id = 'blender'
  const { phase, bytes, downloaded = 0, version } = status ?? {}
  // Covers both an action sent from this window and work the status itself reports, which may have
  // begun elsewhere.
  const isBusy = isActing || isBusyPhase(status)
  const isThere = phase === 'downloaded'
  const disabled = !status || isBusy || phase === 'unavailable'
  const revealLabel = platform === 'darwin' ? '在访达中显示' : '在文件夹中显示'
  const reveal: PluginAction = { id, action: 'reveal', label: revealLabel, disabled: isBusy }
  return {
    main: isThere
      ? { id, action: 'open', label: isActing ? '打开中' : '打开安装包', disabled: isActing }
      : { id, ...preparation('下载到本机', isBusy, phase === 'error'), disabled },
    progress: phase === 'downloading' ? { label: 'Blender 安装包下载进度', value: downloaded, max: bytes } : undefined,
    facts: [
      // The version is known only once a descriptor has been fetched.
      ['版本', version ?? (status ? '未提供' : '读取中')],
      ['下载大小', sizeText(bytes)],
      ['来源', platform === 'linux' ? 'Debian' : 'blender.org'],
    ],
    message: status?.message ?? '正在读取组件状态…',
    further: [
      ...(isThere ? [reveal] : []),
      { id, action: 'verify', label: '重新校验', disabled },
      { id, action: 'remove', label: '移除', disabled: isBusy || !isThere },
    ],
  }
}

function scienceOffer({ status, isActing }: PluginState): PluginOffer {
  const id = 'science'
  const { phase, bytes, installedBytes, progress = 0, activeSessions = 0 } = status ?? {}
  const isPreparing = isBusyPhase(status)
  const isReady = phase === 'ready'
  // A missing status doesn't disable anything here, unlike in the other two: installing and
  // importing are offered before the first poll is answered.
  const disabled = isActing || isPreparing
  // Cancelling stays possible during preparation and is blocked just while another action awaits
  // its answer. Otherwise the `action` after the spread replaces the one from `preparation`: in
  // phase `error` the label reads 重试, yet `install` is sent.
  const main: PluginAction = isPreparing
    ? { id, action: 'cancel', label: '取消准备', disabled: isActing }
    : { id, ...preparation('安装', isActing, phase === 'error'), action: 'install', disabled }
  const update: PluginAction = { id, action: 'install', label: '检查环境更新', disabled }
  // Running sessions block the repair but not the update: with `activeSessions` 1 a ready
  // environment still allows `install`.
  const repair: PluginAction = { id, action: 'repair', label: '修复', disabled: disabled || activeSessions > 0 }
  return {
    main: isReady ? undefined : main,
    progress: isPreparing ? { label: '计算环境准备进度', value: progress, max: 100 } : undefined,
    facts: [
      ['下载大小', sizeText(bytes)],
      ['部署预留', sizeText(installedBytes)],
      ['环境', 'science-base'],
    ],
    message: status?.message ?? '正在读取环境状态…',
    further: [
      ...(isReady ? [update] : []),
      { id, action: 'import', label: '导入环境包', disabled },
      ...(isReady ? [repair] : []),
      { id, action: 'cleanup', label: '清理缓存', disabled },
    ],
  }
}

function preparation(label: string, isBusy: boolean, hasFailed: boolean) {
  // Being busy wins over having failed for the label, while the action depends on the failure
  // alone.
  return { action: hasFailed ? 'retry' : 'install', label: isBusy ? '准备中' : hasFailed ? '重试' : label } as const
}

function sizeText(bytes: number | undefined): string {
  if (bytes === undefined) return '未提供'
  // One and a half GiB reads "1.5 GiB" and half a GiB "512.0 MiB". Zero is a known size and gives
  // "0.0 MiB", not 未提供.
  return bytes >= GiB ? `${(bytes / GiB).toFixed(1)} GiB` : `${(bytes / MiB).toFixed(1)} MiB`
}
