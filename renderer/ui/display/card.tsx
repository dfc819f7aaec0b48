/*
 * Plain `div` wrappers marked with a `data-slot`, which the caller's attributes may override.
 */
import type { ComponentProps } from 'react'

export function Card(attributes: ComponentProps<'div'>) {
  return <div data-slot="card" {...attributes} />
}

export function CardContent(attributes: ComponentProps<'div'>) {
  return <div data-slot="card-content" {...attributes} />
}
