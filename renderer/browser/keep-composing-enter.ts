import type { KeyboardEvent } from 'react'
import { isComposing } from '../ui/index.ts'

/** In a single line the browser would submit, also for the Enter that confirms an input method's candidate. */
export function keepComposingEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter' && isComposing(event.nativeEvent)) event.preventDefault()
}
