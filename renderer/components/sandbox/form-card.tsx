/*
 * Draws the form of the opened app from the field descriptions that come with it. Values and
 * chosen files live in the store: each input reports its change there and is drawn again from the
 * new form. Submitting the form sends nothing yet, it asks the store to open the confirmation. An
 * app that isn't supported shows a notice in place of its fields.
 */
import type { ChangeEvent, FormEvent } from 'react'
import { longestSandboxValue, type SandboxFormField, takesSharedFile } from '../../../common/components/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, Field, Icon, Input, NativeSelect, Notice, Textarea } from '../../ui/index.ts'
import { choicesOf, type SandboxForm } from './sandbox-form.ts'
import { isBusy, type SandboxStore } from './sandbox-store.ts'

interface FormProps {
  store: SandboxStore
  form: SandboxForm
}

/** Every field is shown. Which of them apply is decided when the form is submitted. */
export function FormCard({ store, form }: FormProps) {
  const state = useStore(store)
  const { app } = form
  // Closes the fields and the submit button, but not the button that closes the form: an inactive
  // app can still be left.
  const disabled = isBusy(state) || !app.active

  function review(event: FormEvent) {
    // Keeps the browser from loading a new page. The browser runs this handler after its own
    // checks of `required`, `min` and `max` have passed, so the confirmation doesn't open on
    // values that break them.
    event.preventDefault()
    store.setConfirming(true)
  }

  return (
    <form className="vrd-pane vrd-sandbox-form" aria-label={app.name} onSubmit={review}>
      <header>
        <h2>{app.name}</h2>
        <small>{app.pricing}</small>
        <Button variant="ghost" disabled={isBusy(state)} onClick={() => store.closeForm()}>
          关闭应用
        </Button>
      </header>
      {app.supported ? (
        <>
          <div className="vrd-sandbox-application">
            <fieldset className="vrd-form" disabled={disabled}>
              {app.fields.map(field => (
                <FormField key={field.key} store={store} form={form} field={field} />
              ))}
            </fieldset>
          </div>
          <footer>
            <Button type="submit" variant="primary" disabled={disabled || !state.projectId || state.uncertain > 0}>
              预览并提交
            </Button>
          </footer>
        </>
      ) : (
        <Notice flush>此应用使用专用条件表单，当前可在任务记录中查看网页端任务；桌面提交将在后续接入。</Notice>
      )}
    </form>
  )
}

function FormField({ store, form, field }: FormProps & { field: SandboxFormField }) {
  const { key, type, label, required, help_text } = field
  // A section is a heading without a value, so it must be left before anything is looked up by its
  // key.
  if (type === 'toggle_section') return <h3 data-wide>{label}</h3>
  // While a file is chosen the text input isn't drawn at all, so an empty required input can't
  // hold up the submission. Removing the file brings the input back.
  const asset = form.assets[key]
  const isWide = takesSharedFile(field) || type === 'textarea' || type === 'text'
  return (
    <Field
      role="group"
      aria-label={label}
      label={required ? `${label} *` : label}
      help={help_text}
      data-wide={isWide ? '' : undefined}
    >
      {control => (
        <>
          {!asset && (
            <FieldInput
              {...control}
              field={field}
              value={form.values[key] ?? ''}
              onChange={event => store.setValue(key, event.target.value)}
            />
          )}
          {takesSharedFile(field) && (
            <div className="vrd-sandbox-line">
              {asset && (
                <>
                  <span className="vrd-chip">
                    <Icon name="FileText" />
                    <span>{asset.name}</span>
                  </span>
                  <Button variant="ghost" onClick={() => store.setAsset(key, null)}>
                    移除选择
                  </Button>
                </>
              )}
              <Button onClick={() => store.showAssets(key)}>选择共享文件</Button>
            </div>
          )}
        </>
      )}
    </Field>
  )
}

interface FieldInputProps {
  field: SandboxFormField
  value: string
  onChange: (event: ChangeEvent<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>) => void
}

/**
 * `control` also carries what `Field` hands to its child, beyond the props declared above. Every
 * input below has to spread it, or it would be lost.
 */
function FieldInput({ field, ...control }: FieldInputProps) {
  const { key, type, required, minimum, maximum } = field
  const input = { ...control, required }
  switch (type) {
    case 'db_file':
      // Has no text to type, so nothing is drawn here. The answer is a chosen file, which
      // `FormField` handles.
      return null
    case 'select':
    case 'boolean':
      return (
        <NativeSelect {...input}>
          <option value="">请选择</option>
          {choicesOf(field)?.map(({ label, value }) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </NativeSelect>
      )
    case 'textarea':
    case 'query_source':
      return <Textarea {...input} maxLength={longestSandboxValue} spellCheck={false} />
    case 'number':
    case 'integer':
      // A step of 1 makes the browser refuse 2.5 for a whole number starting from 0, while `any`
      // accepts it for a `number`. The value stays a string in the form either way.
      return <Input {...input} type="number" step={type === 'integer' ? 1 : 'any'} min={minimum} max={maximum} />
    default:
      // The job name has a tighter limit than other text.
      return <Input {...input} maxLength={key === 'job_name' ? 100 : longestSandboxValue} />
  }
}
