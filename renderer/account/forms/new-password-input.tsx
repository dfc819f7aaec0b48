/*
 * Draws a password field whose defaults give way to the caller's attributes, which are spread
 * last.
 */
import type { ComponentProps } from 'react'
import { Input } from '../../ui/index.ts'

export function NewPasswordInput(attributes: ComponentProps<typeof Input>) {
  return <Input type="password" autoComplete="new-password" maxLength={512} {...attributes} />
}
