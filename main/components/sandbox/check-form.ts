/*
 * Turns the values and files chosen for an application's form into the job name, inputs and
 * parameters that are sent, or throws. The submission is first read and limited to the form's own
 * fields. Defaults then fill the gaps, since conditions of one field can depend on the value of
 * another. After that each field is either skipped, sent as a file, or checked and sent as text.
 */
import * as v from 'valibot'
import {
  defaultTextOf,
  longestSandboxValue,
  type SandboxApp,
  type SandboxFormField,
  sandboxAssetScopes,
  takesSharedFile,
} from '../../../common/components/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { matches } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { evaluateSandboxCondition, isConditionAbsent, readNumber } from './conditions.ts'
import { boundedText, contractFailure, parse, record } from './values.ts'

const longestJobName = 100

const chosenAsset = v.object({
  id: v.pipe(v.number(), v.safeInteger()),
  scope: v.picklist(sandboxAssetScopes),
  name: boundedText(),
})

type Holds = (condition: unknown) => boolean

export interface CheckedForm {
  jobName: string
  inputs: Record<string, string | number>
  params: Record<string, string>
}

/** Holds a submission against its application's form, and returns what the service is sent. */
export function checkForm({ name, fields }: SandboxApp, submission: Record<string, unknown>): CheckedForm {
  const { values, assets } = readSubmission(fields, submission)
  // Has to be complete before the loop, since a condition may name a field that comes later in the
  // form.
  const texts = new Map(fields.map(field => [field.key, values.get(field.key) ?? defaultTextOf(field)]))
  const holds: Holds = condition => evaluateSandboxCondition(condition, texts)
  const form: CheckedForm = { jobName: cutText(name, longestJobName), inputs: {}, params: {} }

  // Sections are not sent, but their values still count in the conditions through `texts`.
  for (const field of fields.filter(({ type }) => type !== 'toggle_section')) {
    const { key, label, visible_when } = field
    // Absence is tested apart, because an absent condition evaluates to false and would hide the
    // field.
    if (!isConditionAbsent(visible_when) && !holds(visible_when)) {
      // Looks at what was given and not at `texts`, so the default of a hidden field is no error.
      if (assets.has(key) || values.get(key)?.trim()) throw invalidInput(`当前条件下不应提供参数：${label}`)
      continue
    }
    const text = parse(boundedText(longestSandboxValue), texts.get(key))
    // A file goes to the inputs. Blank optional text is left out, and the job name replaces the
    // application's name set above.
    if (assets.has(key)) Object.assign(form.inputs, inputsOf(field, assets.get(key), text))
    else if (!isFilled(field, text, holds)) continue
    else if (key === 'job_name') form.jobName = cutText(text.trim(), longestJobName)
    else form.params[key] = checkValue(field, text, holds)
  }
  return form
}

function readSubmission(fields: SandboxFormField[], submission: Record<string, unknown>) {
  const entriesFor = (given: unknown, allowed: SandboxFormField[]) => {
    const entries = Object.entries(parse(record, given))
    if (!entries.every(([key]) => allowed.some(field => field.key === key))) throw contractFailure()
    return entries
  }
  // Counts characters of the JSON text, not bytes.
  if (JSON.stringify(submission).length > 128 * KiB) throw contractFailure()
  return {
    values: new Map(entriesFor(submission.values, fields).map(([key, text]) => [key, parse(v.string(), text)])),
    assets: new Map(entriesFor(submission.assets, fields.filter(takesSharedFile))),
  }
}

function inputsOf({ key, type, file_input_key }: SandboxFormField, asset: unknown, text: string) {
  const { id, name } = parse(chosenAsset, asset)
  if (text.trim()) throw invalidInput('同一输入请选择共享文件或填写文本。')
  // With the key `sequences`, the input key `sequences_file` and file 7, the result is
  // `sequences_file: 7` and `sequences_file_name: 'a.fasta'`.
  const inputKey = type === 'db_file' ? key : file_input_key
  if (!matches(inputKey, /./)) throw contractFailure()
  return { [inputKey]: id, [`${inputKey}_name`]: name }
}

/** Throws for a field that has to be filled and isn't, and for text where only a file will do. */
function isFilled({ type, required, required_when }: SandboxFormField, text: string, holds: Holds): boolean {
  const filled = text.trim() !== ''
  // Filled text is wrong for a `db_file`, which takes a file. Blank text is wrong when the field
  // is required, outright or by its condition.
  if (filled ? type === 'db_file' : required || holds(required_when)) {
    throw invalidInput('请填写必填参数并从共享资源中选择输入文件。')
  }
  return filled
}

function checkValue(field: SandboxFormField, text: string, holds: Holds): string {
  const { type, label, options = [], conditional_ranges = [], forbidden_tokens = [] } = field
  const number = readNumber(text)
  // NaN is never outside, so number fields need the separate type check below.
  const isOutside = ({ minimum = -Infinity, maximum = Infinity }) => number < minimum || number > maximum
  if (type === 'number' || type === 'integer') {
    // Judged by value: '4.0' and '1e3' are integers, '1.5' is not.
    const isOfType = type === 'number' ? Number.isFinite(number) : Number.isInteger(number)
    if (!isOfType || isOutside(field)) throw invalidInput('数值参数不在允许范围内。')
  }
  if (type === 'select' && !options.some(({ value }) => value === text)) throw contractFailure()
  if (type === 'boolean' && text !== 'true' && text !== 'false') throw contractFailure()
  // Applies to fields of every type, but text that is no number can't fail it.
  if (conditional_ranges.some(range => holds(range.when) && isOutside(range))) {
    throw invalidInput(`条件数值范围不符合要求：${label}`)
  }
  // The token '--thread' forbids '--thread' and '--thread=8', but not '--thread8'.
  const isForbidden = (word: string) => forbidden_tokens.some(token => word === token || word.startsWith(`${token}=`))
  if (text.trim().split(/\s+/).some(isForbidden)) throw invalidInput(`参数包含平台禁止的选项：${label}`)
  // Returned with its outer spaces, as it was given.
  return text
}
