/*
 * Decides from the edition and the application's state whether a channel may run. Apart from the
 * enterprise exclusions, the lists name what stays open, so a channel that is in none of them is
 * closed while storage is prepared, an account is restored or the release is blocked. The lists
 * build on each other, and an entry in a shorter one opens the channel in the longer ones too.
 */
import type { GatedChannel } from '../../../common/bridge/index.ts'
import type { Edition } from '../../../common/build.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

export interface GateConditions {
  edition: Edition
  localStoragePreparing: boolean
  restoringAccount: boolean
  releaseBlocked: boolean
}

/**
 * The narrowest list, spread into all the wider ones. A channel added here is open under every
 * condition except the enterprise exclusion.
 */
const storagePreparingChannels: readonly GatedChannel[] = [
  'vrd:snapshot',
  'vrd:desktop-presence',
  'vrd:window-preferences',
  'vrd:notice-state',
  'vrd:check-updates',
  'vrd:open-download-page',
  'vrd:diagnostic-status',
]

/** The ways out of an application that is stuck: they need local data, but neither an account nor a living release. */
const rescueChannels: readonly GatedChannel[] = [
  ...storagePreparingChannels,
  'vrd:diagnostic-export',
  'vrd:install-update',
  'vrd:recover-account',
  'vrd:notice-refresh',
  'vrd:notice-event',
]

const accountRestoringChannels: readonly GatedChannel[] = [...rescueChannels, 'vrd:runtime-check']

/**
 * Leaves out `vrd:runtime-check`, which is open while an account is restored but not under a
 * blocked release.
 */
const updateRequiredChannels: readonly GatedChannel[] = [
  ...rescueChannels,
  'vrd:diagnostic-create',
  'vrd:logout',
  'vrd:login',
  'vrd:register',
  'vrd:registration-code',
  'vrd:password-recovery',
  'vrd:registration-agreements',
  'vrd:registration-document',
  'vrd:avatar-library',
  'vrd:business-draft',
]

/** What is unsaved keeps the window from being left, also for the update. These kinds of request save it or give it up. */
const savingKinds: Partial<Record<GatedChannel, readonly unknown[]>> = {
  'vrd:workbench': ['draft'],
  'vrd:file-action': ['save', 'recovery'],
}

/**
 * Excluding goes before all else: `vrd:check-updates` is open while storage is prepared, yet the
 * enterprise edition refuses it.
 */
const enterpriseExcludedChannels: readonly GatedChannel[] = [
  'vrd:login',
  'vrd:logout',
  'vrd:register',
  'vrd:password-recovery',
  'vrd:recover-account',
  'vrd:business-request',
  'vrd:business-sync',
  'vrd:share',
  'vrd:answer-feedback',
  'vrd:device',
  'vrd:research-directory',
  'vrd:check-updates',
  'vrd:select-update-channel',
  'vrd:install-update',
  'vrd:open-download-page',
]
/**
 * Matches by prefix, so new channels of these families are excluded without an entry.
 * `vrd:register` doesn't begin with `registration-` and so stands in the list above.
 */
const enterpriseExcludedFamilies = /^vrd:(registration-|collaboration|cloud-|avatar-|sandbox-|library-)/

/** Throws the first reason why the channel may not run now. */
export function checkChannelOpen(channel: GatedChannel, conditions: GateConditions, payload?: unknown): void {
  // The edition comes first because waiting can't change it: the temporary reasons below would
  // invite a useless retry.
  if (conditions.edition === 'enterprise' && isExcludedFromEnterprise(channel)) {
    throw new DesktopError('FEATURE_UNAVAILABLE', '此功能不在企业版中提供。')
  }
  checkStoragePreparing(conditions.localStoragePreparing, channel)
  if (conditions.restoringAccount && !accountRestoringChannels.includes(channel)) {
    throw new DesktopError('ACCOUNT_RESTORING', '正在恢复登录，请完成可能出现的系统钥匙串授权后重试。')
  }
  // Undefined for a channel without saving kinds, which counts as not saving. The payload is
  // unchecked here, so its kind is only compared, never relied on.
  const savesWork = savingKinds[channel]?.includes(fieldsOf(payload).kind)
  // The kind lifts only this refusal. A draft sent while storage is prepared or an account is
  // restored has already been refused above.
  if (conditions.releaseBlocked && !savesWork && !updateRequiredChannels.includes(channel)) {
    throw new DesktopError('UPDATE_REQUIRED', '当前版本已停止支持，请先完成更新。')
  }
}

function checkStoragePreparing(preparing: boolean, channel: GatedChannel): void {
  if (preparing && !storagePreparingChannels.includes(channel)) {
    throw new DesktopError('LOCAL_STORAGE_PREPARING', '正在准备本地数据，请稍候。')
  }
}

function isExcludedFromEnterprise(channel: GatedChannel): boolean {
  return enterpriseExcludedChannels.includes(channel) || enterpriseExcludedFamilies.test(channel)
}
