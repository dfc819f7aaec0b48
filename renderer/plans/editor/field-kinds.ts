import type { CloudPlanConfig } from '../../../common/plans/index.ts'
import type { Choices } from '../parts/choice-select.tsx'

export type ConfigPatch = Partial<CloudPlanConfig>

interface Control<Value> {
  label: string
  value: Value
  /** All that a new value changes in the plan. */
  change(value: Value): ConfigPatch
  required?: boolean
  disabled?: boolean
  /** Has a line to itself. */
  wide?: boolean
}

export type ValueField =
  | ({ kind: 'text' | 'note'; maxLength?: number; placeholder?: string; isFirst?: true } & Control<string>)
  | ({ kind: 'date' | 'time' } & Control<string>)
  | ({ kind: 'choice'; choices: Choices } & Control<string>)
  | ({ kind: 'minutes' } & Control<number>)

export type EditorField =
  | ValueField
  | ({ kind: 'flag' } & Control<boolean>)
  | { kind: 'hint'; label: string }
  | { kind: 'associations'; label: string }

/** Ties `change` to the values that can be chosen. */
export function choice<const Value extends string>(field: Control<Value> & { choices: Choices<Value> }): EditorField {
  return { kind: 'choice', ...field }
}

export function when<Item>(condition: unknown, ...items: Item[]): Item[] {
  return condition ? items : []
}
