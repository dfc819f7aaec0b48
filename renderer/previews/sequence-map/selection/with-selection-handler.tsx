/*
 * Gives the maps below it one lasting SelectionHandler, both through context and as arguments to
 * the children function. The handler outlives renders, while its dependencies are replaced after
 * each one.
 */
import { type ReactNode, use, useEffect, useLayoutEffect, useState } from 'react'
import { SelectionContext, SelectionOperationsContext } from '../contexts.ts'
import type { SelectionOperations } from './element-range.ts'
import { SelectionHandler, type SelectionHandlerDependencies } from './selection-handler.ts'

interface WithSelectionHandlerProps extends Omit<SelectionHandlerDependencies, 'selection'> {
  children: (operations: SelectionOperations) => ReactNode
}

export function WithSelectionHandler({ children, ...props }: WithSelectionHandlerProps) {
  const dependencies = { ...props, selection: use(SelectionContext) }
  // The initializer runs on mounting and not on later renders, so a drag in progress keeps its
  // handler.
  const [handler] = useState(() => new SelectionHandler(dependencies))

  useLayoutEffect(() => {
    handler.dependencies = dependencies
  })

  useEffect(() => {
    // Listening on the window also catches a button released outside the drawings.
    addEventListener('mouseup', handler.endDrag)
    return () => removeEventListener('mouseup', handler.endDrag)
  }, [handler])

  const { inputRef, onUnmount, handleMouseEvent } = handler
  return (
    <SelectionOperationsContext value={handler}>
      {children({ inputRef, onUnmount, handleMouseEvent })}
    </SelectionOperationsContext>
  )
}
