/*
 * Turns a decrypted settings record of unknown quality into usable settings, with at most one
 * warning. The record is first judged as a whole: if its core fields hold, the others are repaired
 * singly, otherwise it falls back to cautious defaults. Notifications, memory, effort and model
 * are then laid over either outcome. Loading doesn't throw for a bad field, and a warning always
 * goes together with the manual wait mode.
 */
import { isModelId } from '../../../common/account/index.ts'
import {
  type AppSettingsRecord,
  type AppSettingsResult,
  defaultAppSettings,
  hitlTimeoutLimits,
  isExecutionPermission,
  isHitlTimeout,
  isHitlWaitMode,
  isSubagentLimit,
  normalizeAgentEffort,
  normalizeNotificationPreferences,
  normalizeSubagentLimit,
} from '../../../common/settings/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'

// Whatever is in doubt falls to the side on which the agent does less without asking.

type Stored = Record<string, unknown>
export type LoadedSettings = Omit<AppSettingsResult, 'accountRevision'>

/**
 * For a file that can't be read at all. Both web switches go off, although the browser tools are
 * on by default.
 */
export function unreadableSettings(): LoadedSettings {
  const settings = { ...defaultAppSettings(), agentBrowserToolsEnabled: false, webSearchEnabled: false }
  return withWarning(settings, '设置暂不可读取，网页工具已停用，执行权限为请求批准。')
}

export function interpretStoredSettings(stored: Stored): LoadedSettings {
  const sound = soundRecord(stored)
  // The order matters: the later entries replace what the sound or damaged record has put into the
  // same fields.
  const settings: AppSettingsRecord = {
    ...(sound ?? damagedRecord(stored)),
    ...normalizeNotificationPreferences(stored),
    longTermMemoryEnabled: sound ? isOnOrAbsent(stored.longTermMemoryEnabled) : !hasBadMemorySwitch(stored),
    defaultAgentEffort: normalizeAgentEffort(stored.defaultAgentEffort),
    defaultModel: isModelId(stored.defaultModel) ? stored.defaultModel : null,
  }
  const damageWarning = sound ? undefined : '设置记录异常，执行权限已回退为请求批准。请重新保存设置。'
  // A message about a single field takes precedence, so the one about damage appears only if no
  // field has its own.
  const warning = fieldWarning(stored) ?? damageWarning
  return warning ? withWarning(settings, warning) : { settings }
}

/** Nothing when one of the fields that every version has written is missing or wrong. */
function soundRecord(stored: Stored): AppSettingsRecord | undefined {
  const { schemaVersion, revision, agentBrowserToolsEnabled, defaultExecutionPermission, hitlTimeoutSeconds } = stored
  if (schemaVersion !== 1 && schemaVersion !== 2) return undefined
  if (!isRevision(revision) || typeof agentBrowserToolsEnabled !== 'boolean') return undefined
  if (!isExecutionPermission(defaultExecutionPermission)) return undefined
  // The stored schema version isn't carried over, so an older record takes that of the defaults.
  // Version 1 loads as 'timed', whatever wait mode it holds.
  return {
    ...defaultAppSettings(),
    revision,
    agentBrowserToolsEnabled,
    defaultExecutionPermission,
    maxConcurrentSubagents: normalizeSubagentLimit(stored.maxConcurrentSubagents),
    webSearchEnabled: isOnOrAbsent(stored.webSearchEnabled),
    showReasoning: stored.showReasoning === true,
    showContextUsage: stored.showContextUsage === true,
    hitlWaitMode: schemaVersion === 1 || stored.hitlWaitMode === 'timed' ? 'timed' : 'manual',
    hitlTimeoutSeconds: isHitlTimeout(hitlTimeoutSeconds) ? hitlTimeoutSeconds : hitlTimeoutLimits.defaultSeconds,
  }
}

/**
 * Keeps a valid revision, so 7 stays 7 while -1 becomes 0, and leaves the browser tools on only
 * for a stored true. The permission comes from the defaults.
 */
function damagedRecord(stored: Stored): AppSettingsRecord {
  return {
    ...defaultAppSettings(),
    revision: isRevision(stored.revision) ? stored.revision : 0,
    webSearchEnabled: false,
    agentBrowserToolsEnabled: stored.agentBrowserToolsEnabled === true,
  }
}

/** There is room for one warning, so the weightiest comes first. */
function fieldWarning(stored: Stored): string | undefined {
  const { schemaVersion, hitlWaitMode, hitlTimeoutSeconds, maxConcurrentSubagents } = stored
  // Version 1 is exempt, since it may lack these fields. In version 2 a timeout of 5 is enough for
  // the warning, even with a valid mode.
  if (schemaVersion === 2 && !(isHitlWaitMode(hitlWaitMode) && isHitlTimeout(hitlTimeoutSeconds))) {
    return '问答设置异常，已改为完全阻塞。'
  }
  if (hasBadMemorySwitch(stored)) return '长期记忆设置异常，已暂停使用。'
  if (maxConcurrentSubagents !== undefined && !isSubagentLimit(maxConcurrentSubagents)) {
    return '子智能体数量设置异常，已恢复为默认 10 个。'
  }
  return undefined
}

/**
 * Overrides the stored mode: a timed record with 21 subagents loads with 10 and waits manually.
 */
function withWarning(settings: AppSettingsRecord, warning: string): LoadedSettings {
  return { settings: { ...settings, hitlWaitMode: 'manual' }, warning }
}

function hasBadMemorySwitch({ longTermMemoryEnabled }: Stored): boolean {
  return longTermMemoryEnabled !== undefined && typeof longTermMemoryEnabled !== 'boolean'
}

/**
 * A missing switch counts as on, while a wrong value such as 'yes' counts as off.
 */
function isOnOrAbsent(value: unknown): boolean {
  return value === undefined || value === true
}

function isRevision(value: unknown): value is number {
  return isIntegerBetween(value, 0)
}
