/*
 * Draws the name and description inputs of a project and keeps no state: each edit hands
 * `onChange` a copy of `fields` with one value replaced, so `expectedRevision` travels along
 * untouched.
 */
import { Field, Input, isEnter, Textarea } from '../../ui/index.ts'
import type { ProjectFields } from './project-entries.ts'

interface ProjectFieldInputsProps {
  fields: ProjectFields
  disabled: boolean
  onChange: (fields: ProjectFields) => void
  /**
   * Called for Enter in the name field alone, as in the description it starts a new line. The
   * caller decides whether a save is due.
   */
  onEnter: () => void
}

export function ProjectFieldInputs({ fields, disabled, onChange, onEnter }: ProjectFieldInputsProps) {
  return (
    <>
      <Field label="项目名称">
        {control => (
          <Input
            {...control}
            maxLength={100}
            disabled={disabled}
            value={fields.name}
            onChange={event => onChange({ ...fields, name: event.target.value })}
            onKeyDown={event => isEnter(event) && onEnter()}
          />
        )}
      </Field>
      <Field label="项目描述">
        {control => (
          <Textarea
            {...control}
            rows={4}
            maxLength={2000}
            disabled={disabled}
            value={fields.description}
            onChange={event => onChange({ ...fields, description: event.target.value })}
          />
        )}
      </Field>
    </>
  )
}
