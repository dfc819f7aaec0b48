import {
  defaultTextOf,
  type SandboxApp,
  type SandboxAsset,
  type SandboxFormField,
  type SandboxSubmission,
} from '../../../common/components/index.ts'

const longestShownValue = 1000
const yesOrNo = [
  { label: '是', value: 'true' },
  { label: '否', value: 'false' },
]

export interface SandboxForm {
  app: SandboxApp
  values: Record<string, string>
  assets: Record<string, SandboxAsset>
  /** It waits in the confirmation dialog. */
  confirming: boolean
}

const inputFieldsOf = (app: SandboxApp) => app.fields.filter(({ type }) => type !== 'toggle_section')

/** Of a field that is answered by choosing. */
export const choicesOf = ({ type, options }: SandboxFormField) => (type === 'boolean' ? yesOrNo : options)

const editedFieldsOf = ({ app, values }: SandboxForm) =>
  inputFieldsOf(app).filter(field => values[field.key] !== defaultTextOf(field))

export function openForm(app: SandboxApp): SandboxForm {
  const values = Object.fromEntries(inputFieldsOf(app).map(field => [field.key, defaultTextOf(field)]))
  return { app, values, assets: {}, confirming: false }
}

export function hasChanges(form: SandboxForm | null): boolean {
  if (!form) return false
  return form.confirming || Object.keys(form.assets).length > 0 || editedFieldsOf(form).length > 0
}

/** Defaults aren't sent: that of a field which doesn't apply would count as something entered there. */
export function submissionOf(form: SandboxForm, projectId: string): SandboxSubmission {
  const { app, values, assets } = form
  const entered = Object.fromEntries(editedFieldsOf(form).map(({ key }) => [key, values[key] ?? '']))
  return { projectId, appId: app.id, version: app.version, values: entered, assets }
}

/** A file takes the place of the field's text. */
export function withAsset(form: SandboxForm, key: string, asset: SandboxAsset | null): SandboxForm {
  const { [key]: _, ...others } = form.assets
  if (!asset) return { ...form, assets: others }
  return { ...form, assets: { ...others, [key]: asset }, values: { ...form.values, [key]: '' } }
}

/** What the user is asked to confirm, in the words of the form. */
export function summaryOf({ app, values, assets }: SandboxForm): { key: string; label: string; text: string }[] {
  return inputFieldsOf(app).flatMap(field => {
    const { key, label } = field
    const choice = choicesOf(field)?.find(({ value }) => value === values[key])
    const text = assets[key]?.name ?? choice?.label ?? values[key] ?? ''
    const shown = text.length > longestShownValue ? `${text.slice(0, longestShownValue)}…` : text
    return text ? [{ key, label: label || key, text: shown }] : []
  })
}
