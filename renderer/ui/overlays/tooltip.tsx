/*
 * Wraps Base UI's tooltip parts: root and trigger pass through unchanged, while the content is
 * portalled into the container that `usePortalContainer` gives. `side`, `align` and `sideOffset`
 * go to the positioner, and the remaining props to the popup.
 */
import { Tooltip as BaseTooltip } from '@base-ui/react/tooltip'
import type { ComponentProps } from 'react'
import { usePortalContainer } from './modal-layer.tsx'

export const Tooltip = BaseTooltip.Root
export const TooltipTrigger = BaseTooltip.Trigger

type Placement = Pick<BaseTooltip.Positioner.Props, 'side' | 'align' | 'sideOffset'>

/** Deliberately no popover: a resting pointer must not count as an open menu. */
export function TooltipContent({
  side,
  align,
  sideOffset = 6,
  ...popup
}: ComponentProps<typeof BaseTooltip.Popup> & Placement) {
  // `popup` is spread last, so a caller's `role` or `data-slot` replaces the one set here.
  return (
    <BaseTooltip.Portal container={usePortalContainer()}>
      <BaseTooltip.Positioner className="vrd-tooltip-positioner" side={side} align={align} sideOffset={sideOffset}>
        <BaseTooltip.Popup role="tooltip" data-slot="tooltip-content" {...popup} />
      </BaseTooltip.Positioner>
    </BaseTooltip.Portal>
  )
}
