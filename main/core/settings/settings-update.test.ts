/*
 * Checks which requests validation lets through and which message a refused one gets. Nothing is
 * applied or stored here.
 */
import { expect, test } from 'vitest'
import { defaultAppSettings } from '../../../common/settings/index.ts'
import { validateSettingsUpdate } from './settings-update.ts'

const update = (patch: unknown) => ({ accountRevision: 1, revision: 0, patch })

test('every field but the two of the record itself can be changed', () => {
  // Taking the patch from the defaults makes a new settings field without a rule fail this test.
  const { schemaVersion, revision, ...patch } = defaultAppSettings()

  expect(() => validateSettingsUpdate(update(patch))).not.toThrow()
})

// With two bad fields the order of the rules decides, not that of the patch: web search is named
// before showReasoning. The 'constructor' row guards against inherited names being taken for
// fields.
test.each([
  [null, '无效设置。'],
  [{ ...update({ showReasoning: true }), force: true }, '无效设置。'],
  [update({}), '无效设置。'],
  [update([true]), '无效设置。'],
  [update({ schemaVersion: 2 }), '无效设置。'],
  [update({ constructor: true }), '无效设置。'],
  [update({ defaultExecutionPermission: undefined }), '无效设置。'],
  [update({ showReasoning: 1, webSearchEnabled: 1 }), '无效联网搜索设置。'],
  [update({ defaultModel: '-x' }), 'Invalid default model.'],
  [update({ defaultAgentEffort: 'max' }), '请选择低、中或高思考模式。'],
  [update({ notificationSoundEnabled: null }), '无效通知设置。'],
  [update({ maxConcurrentSubagents: 1.5 }), '子智能体数量必须为 1–20 的整数。'],
  [update({ longTermMemoryEnabled: 'no' }), '无效长期记忆设置。'],
  [update({ showContextUsage: 0 }), '无效显示设置。'],
  [update({ hitlTimeoutSeconds: 3601 }), '等待时间必须为 10–3600 秒的整数。'],
])('%j is refused with %s', (request, message) => {
  expect(() => validateSettingsUpdate(request)).toThrow(expect.objectContaining({ code: 'INVALID_INPUT', message }))
})
