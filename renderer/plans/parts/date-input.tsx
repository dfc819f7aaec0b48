import type { ComponentProps } from 'react'
import { Input } from '../../ui/index.ts'

/** Without a latest day, the browser's field takes years of six digits. */
export function DateInput(attributes: Omit<ComponentProps<typeof Input>, 'type' | 'max'>) {
  return <Input type="date" max="9999-12-31" {...attributes} />
}
