/*
 * A native select that takes its options as pairs of value and label, and reports the chosen value
 * instead of the event.
 */
import type { ComponentProps } from 'react'
import { NativeSelect } from '../../ui/index.ts'

export type Choices<Value extends string = string> = readonly (readonly [value: Value, label: string])[]

interface ChoiceSelectProps<Value extends string> extends Omit<ComponentProps<typeof NativeSelect>, 'onChange'> {
  value: Value
  choices: Choices<Value>
  onChoose: (value: Value) => void
}

/**
 * The options are made from the choices alone, which is what the cast of the reported value relies
 * on.
 */
export function ChoiceSelect<const Value extends string>({ choices, onChoose, ...select }: ChoiceSelectProps<Value>) {
  return (
    <NativeSelect {...select} onChange={({ target }) => onChoose(target.value as Value)}>
      {choices.map(([value, label]) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </NativeSelect>
  )
}
