/*
 * Validates a settings change from outside and merges it into the current settings. Validation
 * narrows an unknown request by throwing on the first objection. Applying then compares revisions
 * and builds a new result, but doesn't look at field values again, so validation has to come
 * first. Neither step saves anything.
 */
import { isModelId } from '../../../common/account/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  type AppSettingsPatch,
  type AppSettingsResult,
  type AppSettingsUpdate,
  isAgentEffort,
  isExecutionPermission,
  isHitlTimeout,
  isHitlWaitMode,
  isSubagentLimit,
} from '../../../common/settings/index.ts'
import { fieldsOf, hasOnlyKeys } from '../../../lib/pure/records.ts'

const invalidSettings = '无效设置。'
const invalidWait = '等待时间必须为 10–3600 秒的整数。'
const requestKeys = ['accountRevision', 'revision', 'patch']

const isBoolean = (value: unknown) => typeof value === 'boolean'

/** Of several bad fields, the first in this order is named. */
const fieldRules: Record<keyof AppSettingsPatch, [accepts: (value: unknown) => boolean, refusal: string]> = {
  agentBrowserToolsEnabled: [isBoolean, invalidSettings],
  defaultExecutionPermission: [isExecutionPermission, invalidSettings],
  webSearchEnabled: [isBoolean, '无效联网搜索设置。'],
  defaultModel: [value => value === null || isModelId(value), 'Invalid default model.'],
  defaultAgentEffort: [isAgentEffort, '请选择低、中或高思考模式。'],
  messageNotificationsEnabled: [isBoolean, '无效通知设置。'],
  taskNotificationsEnabled: [isBoolean, '无效通知设置。'],
  notificationSoundEnabled: [isBoolean, '无效通知设置。'],
  maxConcurrentSubagents: [isSubagentLimit, '子智能体数量必须为 1–20 的整数。'],
  longTermMemoryEnabled: [isBoolean, '无效长期记忆设置。'],
  showReasoning: [isBoolean, '无效显示设置。'],
  showContextUsage: [isBoolean, '无效显示设置。'],
  hitlWaitMode: [isHitlWaitMode, invalidWait],
  hitlTimeoutSeconds: [isHitlTimeout, invalidWait],
}

export function validateSettingsUpdate(request: unknown): asserts request is AppSettingsUpdate {
  const refusal = findRefusal(request)
  if (refusal) throw invalidInput(refusal)
}

/**
 * Returns the message of the refusal, or undefined for a good request. The shape is checked before
 * the fields, so an unknown key hides a bad value beside it.
 */
function findRefusal(request: unknown): string | undefined {
  if (!hasOnlyKeys(request, requestKeys)) return invalidSettings
  const patch = fieldsOf(request.patch)
  const fields = Object.keys(patch)
  if (fields.length === 0 || !fields.every(field => Object.hasOwn(fieldRules, field))) return invalidSettings
  // The bridge carries `undefined`. It is refused like any other bad value, since it would erase the field.
  for (const [field, [accepts, refusal]] of Object.entries(fieldRules)) {
    // Goes by the presence of the key, not by its value, so that a field explicitly set to
    // undefined reaches its rule and fails there.
    if (fields.includes(field) && !accepts(patch[field])) return refusal
  }
  return undefined
}

/**
 * Both revisions must match, so of two changes made on revision 4 the first gives 5 and the second
 * is refused. The new revision is spread last, and `current` stays untouched. A warning in it is
 * dropped, since the result is built without one.
 */
export function applySettingsUpdate(current: AppSettingsResult, update: AppSettingsUpdate): AppSettingsResult {
  const { accountRevision, settings } = current
  if (update.accountRevision !== accountRevision || update.revision !== settings.revision) {
    throw new DesktopError('SETTINGS_CONFLICT', '设置已更新，请刷新后重新确认。')
  }
  return { accountRevision, settings: { ...settings, ...update.patch, revision: settings.revision + 1 } }
}
