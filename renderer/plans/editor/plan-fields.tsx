/*
 * Renders the plan's field descriptions as form controls. The descriptions are computed anew on
 * each render, and a control passes its new value through the field's `change`, whose patch goes
 * up to `onChange`. Nothing is stored here, so a value shows only once the parent has applied the
 * patch. Hints, flags and associations have their own layout; the others share a labelled `Field`.
 */
import type { CloudPlanConfig, PlanTarget } from '../../../common/plans/index.ts'
import { Checkbox, Field, Input, Label, Textarea } from '../../ui/index.ts'
import { ChoiceSelect } from '../parts/choice-select.tsx'
import { DateInput } from '../parts/date-input.tsx'
import { AssociationsEditor } from './associations-editor.tsx'
import { editorFields } from './editor-fields.ts'
import type { ConfigPatch, ValueField } from './field-kinds.ts'

type OnChange = (patch: ConfigPatch) => void

interface PlanFieldsProps {
  config: CloudPlanConfig
  targets: readonly PlanTarget[]
  onChange: OnChange
}

export function PlanFields({ config, targets, onChange }: PlanFieldsProps) {
  // Labels serve as React keys, so two fields shown at once must not have the same one. An input
  // keeps its focus when fields appear or vanish around it.
  return editorFields(config, targets).map(field => {
    const { label } = field
    switch (field.kind) {
      case 'hint':
        return (
          <small key={label} data-wide>
            {label}
          </small>
        )
      case 'flag':
        return (
          <Label key={label} data-wide>
            <Checkbox
              checked={field.value}
              disabled={field.disabled}
              onCheckedChange={checked => onChange(field.change(checked))}
            />
            {label}
          </Label>
        )
      // Keyed by kind because the label contains the count. Adding the first reference turns （0）
      // into （1）, and a key that changed with it would mount the section anew.
      case 'associations':
        return (
          <AssociationsEditor
            key={field.kind}
            label={label}
            associations={config.associations}
            onChange={associations => onChange({ associations })}
          />
        )
      default:
        return (
          <Field key={label} label={label} data-wide={field.wide}>
            {({ id }) => <Control id={id} field={field} onChange={onChange} />}
          </Field>
        )
    }
  })
}

function Control({ id, field, onChange }: { id: string; field: ValueField; onChange: OnChange }) {
  const control = { id, required: field.required, disabled: field.disabled }
  // Minutes come first because their value is a number. After this return TypeScript knows that
  // every remaining kind holds a string, which the shared `change` and `typed` below rely on.
  if (field.kind === 'minutes') {
    return (
      <Input
        {...control}
        type="number"
        min={1}
        max={1440}
        // An emptied field holds 0. It stays empty to type into, and is refused as such.
        required
        value={field.value || ''}
        onChange={({ target }) => onChange(field.change(Number(target.value)))}
      />
    )
  }
  const change = (value: string) => onChange(field.change(value))
  const typed = {
    ...control,
    value: field.value,
    // The event is typed by the one property that is read, so the same handler fits inputs, text
    // areas and the date input.
    onChange: (event: { target: { value: string } }) => change(event.target.value),
  }
  switch (field.kind) {
    case 'choice':
      return <ChoiceSelect {...control} value={field.value} choices={field.choices} onChoose={change} />
    case 'note':
      return <Textarea {...typed} maxLength={field.maxLength} placeholder={field.placeholder} />
    case 'text':
      return <Input {...typed} maxLength={field.maxLength} placeholder={field.placeholder} autoFocus={field.isFirst} />
    case 'date':
      return <DateInput {...typed} />
    case 'time':
      return <Input {...typed} type="time" />
  }
}
