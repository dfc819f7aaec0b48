import { HttpRefusal } from '../http/http-refusal.ts'

export interface FormField {
  key: string
  label: string
  type: string
  required?: boolean
  default_value?: string | number | boolean
  options?: { label: string; value: string }[]
  /** Under this name a `query_source` arrives when it is a file and not a text. */
  file_input_key?: string
  minimum?: number
  maximum?: number
  help_text?: string
  visible_when?: string
  required_when?: string
  conditional_ranges?: { when: string; minimum?: number; maximum?: number }[]
  forbidden_tokens?: string[]
}

export type Params = Partial<Record<string, string>>

/** In the job's folder each input is the file `<field key>.fasta`. */
export interface Program {
  /** Throws for parameters that don't fit together. */
  command(params: Params): string[]
  /** The file that takes the standard output. Without one that goes to the log. */
  stdout?: string
  results: string[]
}

export interface Application {
  id: string
  name: string
  description: string
  version: string
  points: number
  inMaintenance?: true
  fields: FormField[]
  /** Without one, the application takes no job from the desktop. */
  program?: Program
}

export type JobSource = { key: string; text: string } | { key: string; assetId: number }

export function manifestOf({ id, name, description, version, points, inMaintenance, fields }: Application) {
  return {
    app_id: id,
    name,
    description,
    manifest_version: version,
    status: inMaintenance ? 'maintenance' : 'active',
    submit_fields: fields,
    pricing_view: { billing_explanation: `每个任务 ${points} 算力点，提交时扣除一次；停止任务不退还。` },
  }
}

export function badParameter(key: string): HttpRefusal {
  return new HttpRefusal(422, 'JOB_PARAMETER_INVALID', `The parameter "${key}" is missing, unknown or out of range`)
}

const isSequences = ({ type }: FormField) => type === 'db_file' || type === 'query_source'

/** Returns the parameters other than sequences, with numbers in the form that a program reads. */
export function checkParams({ fields }: Application, params: Record<string, string>): Params {
  const checked = Object.entries(params).flatMap(([key, text]) => {
    const field = fields.find(field => field.key === key)
    if (!field || !fits(field, text)) throw badParameter(key)
    return isSequences(field) ? [] : [[key, field.minimum === undefined ? text : String(Number(text))]]
  })
  return Object.fromEntries(checked)
}

function fits({ type, options, minimum = 0, maximum = 0 }: FormField, text: string): boolean {
  const number = Number(text)
  if (type === 'number' || type === 'integer') {
    return number >= minimum && number <= maximum && (type === 'number' || Number.isInteger(number))
  }
  if (type === 'boolean') return text === 'true' || text === 'false'
  if (type === 'select') return options?.some(({ value }) => value === text) === true
  return type === 'text' || type === 'textarea' || type === 'query_source'
}

/** Every field for sequences needs either a pasted text or an asset. */
export function checkSources({ fields }: Application, params: Params, inputs: Record<string, unknown>): JobSource[] {
  const wanted = fields.filter(isSequences).map(({ key, file_input_key }) => ({ key, inputKey: file_input_key ?? key }))
  const unknown = Object.keys(inputs).find(
    name => !wanted.some(({ inputKey }) => name.replace(/_name$/, '') === inputKey),
  )
  if (unknown) throw badParameter(unknown)
  return wanted.map(({ key, inputKey }) => {
    const text = params[key]
    const assetId = inputs[inputKey]
    if (text && assetId === undefined) return { key, text }
    if (!text && typeof assetId === 'number') return { key, assetId }
    throw badParameter(key)
  })
}
