/*
 * Feeds stored records to the interpreter, each differing from one good record in a few fields,
 * and compares the loaded settings and the warning. The rows run from absent fields over single
 * bad ones to records that count as damaged.
 */
import { expect, test } from 'vitest'
import { type AppSettingsPatch, defaultAppSettings } from '../../../common/settings/index.ts'
import { interpretStoredSettings } from './stored-settings.ts'

/**
 * Differs from the defaults in many fields, so that a fallback to a default shows up as a
 * difference.
 */
const chosen = {
  ...defaultAppSettings(),
  revision: 7,
  maxConcurrentSubagents: 3,
  showReasoning: true,
  defaultAgentEffort: 'high',
  defaultModel: 'vendor/model:1',
  notificationSoundEnabled: false,
  defaultExecutionPermission: 'full',
  hitlTimeoutSeconds: 120,
}
const damaged = '设置记录异常，执行权限已回退为请求批准。请重新保存设置。'
/**
 * Model, thinking effort and notification choices are missing here because they survive damage:
 * they are read from the record one by one.
 */
const afterDamage = {
  maxConcurrentSubagents: 10,
  showReasoning: false,
  defaultExecutionPermission: 'workspace',
  webSearchEnabled: false,
  hitlTimeoutSeconds: 60,
} as const

test.each<[stored: object, differences: AppSettingsPatch & { revision?: number }, warning?: string]>([
  [{}, {}],
  [{ schemaVersion: 1, hitlWaitMode: undefined, webSearchEnabled: undefined, longTermMemoryEnabled: undefined }, {}],
  [
    { hitlWaitMode: 'manual', longTermMemoryEnabled: false },
    { hitlWaitMode: 'manual', longTermMemoryEnabled: false },
  ],
  [
    { webSearchEnabled: 'yes', taskNotificationsEnabled: 1, defaultAgentEffort: 'max', defaultModel: '../x' },
    { webSearchEnabled: false, taskNotificationsEnabled: false, defaultAgentEffort: 'medium', defaultModel: null },
  ],
  [{ maxConcurrentSubagents: 0 }, { maxConcurrentSubagents: 10 }, '子智能体数量设置异常，已恢复为默认 10 个。'],
  [
    { maxConcurrentSubagents: 21, longTermMemoryEnabled: null },
    { maxConcurrentSubagents: 10, longTermMemoryEnabled: false },
    '长期记忆设置异常，已暂停使用。',
  ],
  [
    { hitlTimeoutSeconds: 5, longTermMemoryEnabled: 1 },
    { hitlTimeoutSeconds: 60, longTermMemoryEnabled: false },
    '问答设置异常，已改为完全阻塞。',
  ],
  [{ schemaVersion: 3 }, afterDamage, damaged],
  [{ defaultExecutionPermission: 'root' }, afterDamage, damaged],
  [{ revision: -1 }, { ...afterDamage, revision: 0 }, damaged],
  [{ agentBrowserToolsEnabled: undefined }, { ...afterDamage, agentBrowserToolsEnabled: false }, damaged],
])('a record with %j loads with %j', (stored, differences, warning) => {
  // A warning of whatever kind also forces the manual wait mode, so it is added here instead of
  // being repeated in the rows.
  const settings = { ...chosen, ...differences, ...(warning && { hitlWaitMode: 'manual' }) }

  expect(interpretStoredSettings({ ...chosen, ...stored })).toEqual({ settings, warning })
})
