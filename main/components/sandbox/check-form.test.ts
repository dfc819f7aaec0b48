/*
 * Tests the conditions of form fields on their own, and then whole submissions against forms built
 * from the application records of the service. The last cases check which field definitions make
 * an application unsupported.
 */
import { expect, test } from 'vitest'
import { manifestOf } from '../../../services/sandbox/application.ts'
import { readApplication } from '../../../services/sandbox/applications.ts'
import { checkForm } from './check-form.ts'
import { evaluateSandboxCondition, isValidCondition } from './conditions.ts'
import { appOf } from './service-records.ts'

/**
 * Each value is an edge case: 'FALSE' counts as false in any case, ' 4 ' is read as a number
 * despite its spaces, and '0x10' is no decimal number although JavaScript would read 16.
 */
const values = new Map(Object.entries({ mode: 'fast', advanced: 'FALSE', threads: ' 4 ', empty: '', hex: '0x10' }))

// An empty value is NaN as a number, so `empty<1` is false and `!empty<1` is true.
test.each([
  ['mode=slow| fast', true],
  ['mode=Fast', false],
  ['!advanced && !unknown && mode', true],
  ['threads>=4 && threads<4.5', true],
  ['threads>4', false],
  ['empty<=0', false],
  ['hex>1', false],
  ['!empty<1', true],
  ['', false],
])('the condition "%s" is %s', (condition, holds) => {
  expect(evaluateSandboxCondition(condition, values)).toBe(holds)
})

// The term after `&&` in 'a&&' is empty, 'a = b' has a space before its operator, and 4097
// characters are one too many.
test.each(['a==b', 'a!=b', 'a||b', '(a)', 'a&&', 'a = b', '1a', 'a'.repeat(4097), 7])(
  'condition %# is invalid',
  condition => {
    expect(isValidCondition(condition)).toBe(false)
  },
)

const file = { id: 7, name: 'a.fasta', scope: 'library' }
/**
 * Cases that pass undefined get the shared file by default, while an empty object means no file at
 * all.
 */
const check = (appId: string, values: object, assets: object = { sequences: file }) =>
  checkForm(appOf(manifestOf(readApplication(appId))), { values, assets })

test('a form becomes the job’s name, inputs and parameters', () => {
  expect(check('mafft', { job_name: ` ${'名'.repeat(150)}`, flags: ' --thread8 ', iterations: ' ' })).toEqual({
    jobName: '名'.repeat(100),
    inputs: { sequences_file: 7, sequences_file_name: 'a.fasta' },
    params: { strategy: 'auto', flags: ' --thread8 ' },
  })
  // The last character takes two UTF-16 units, which makes 101. The cut drops it whole instead of
  // leaving half of it.
  expect(check('mafft', { job_name: `${'名'.repeat(99)}🧬` }).jobName).toBe('名'.repeat(99))
})

// '--thread=8' is refused while '--thread8' passes above: a forbidden option matches as a whole
// word or up to its equals sign.
test.each<[string, object, object | undefined, string]>([
  ['mafft', { iterations: '5' }, undefined, '当前条件下不应提供参数：迭代次数'],
  ['mafft', { strategy: 'localpair', iterations: '1.5' }, undefined, '数值参数不在允许范围内。'],
  ['mafft', { sequences: '>a' }, undefined, '同一输入请选择共享文件或填写文本。'],
  ['mafft', { flags: '--amino --thread=8' }, undefined, '参数包含平台禁止的选项：其他选项'],
  ['mafft', { strategy: 'other' }, undefined, '不符合当前接口'],
  ['mafft', { constructor: 'x' }, undefined, '不符合当前接口'],
  ['mafft', {}, { flags: file }, '不符合当前接口'],
  ['mafft', { sequences: 'A'.repeat(64_001) }, {}, '不符合当前接口'],
  ['cdhit', { sequences: '>a' }, {}, '请填写必填参数'],
  ['cdhit', { local: 'true' }, undefined, '请填写必填参数'],
  ['cdhit', { identity: '1.1' }, undefined, '数值参数不在允许范围内。'],
  ['cdhit', { identity: '0.55' }, undefined, '条件数值范围不符合要求：词长'],
])('%s refuses case %#', (appId, values, assets, message) => {
  expect(() => check(appId, values, assets)).toThrow(message)
})

test.each<[object, boolean]>([
  [{ visible_when: '', required_when: '', conditional_ranges: [{ maximum: 0 }] }, true],
  [{ accepted_param_keys: [] }, false],
  [{ conditional_ranges: [{ when: 'a||b' }] }, false],
  [{ type: 'structure_box' }, false],
])('with a field of %j an application is supported: %s', (more, supported) => {
  const app = appOf({ app_id: 'a', name: 'A', submit_fields: [{ key: 'n', label: 'N', type: 'number', ...more }] })
  expect(app.supported).toBe(supported)
  // The value 3 is above the maximum of 0, but a range without a condition doesn't apply.
  if (supported) expect(checkForm(app, { values: { n: '3' }, assets: {} }).params).toEqual({ n: '3' })
})
