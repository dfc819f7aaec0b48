/*
 * Wraps the dropdown and context menus of Base UI in the application's own slots and defaults.
 * Both kinds of content are drawn through a portal into the enclosing modal, if there is one, and
 * share a positioner that is a native popover. Their ordinary entries share one component, too.
 */
import { ContextMenu as BaseContextMenu } from '@base-ui/react/context-menu'
import { Menu } from '@base-ui/react/menu'
import type { ComponentProps } from 'react'
import { usePortalContainer } from './modal-layer.tsx'

/** Views that draw above the page (a guest page, say) give way to open popovers, so every menu is one. */
const asPopover = {
  popover: 'manual',
  className: 'vrd-menu-positioner',
  positionMethod: 'fixed',
  // A `manual` popover stays hidden until it is shown by script, and `showPopover` throws for an
  // element outside the document. As part of a constant, this function stays the same between
  // renders.
  ref: (positioner: HTMLElement | null) => {
    if (positioner?.isConnected) positioner.showPopover()
  },
} as const

export const DropdownMenu = Menu.Root
/** Draws a plain button, or the one given as `render`. */
export const DropdownMenuTrigger = Menu.Trigger
export const DropdownMenuRadioGroup = Menu.RadioGroup

type Placement = Pick<Menu.Positioner.Props, 'anchor' | 'side' | 'align' | 'sideOffset' | 'collisionPadding'>

export function DropdownMenuContent(props: ComponentProps<typeof Menu.Popup> & Placement) {
  // These five go to the positioner, and what is left to the popup.
  const { anchor, side, align = 'start', sideOffset = 6, collisionPadding = 8, ...others } = props
  const { 'aria-label': label, ...popup } = others
  return (
    <Menu.Portal container={usePortalContainer()}>
      <Menu.Positioner
        {...asPopover}
        anchor={anchor}
        side={side}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={collisionPadding}
      >
        <Menu.Popup
          data-slot="dropdown-menu-content"
          render={label ? attributes => renderNamedMenu(label, attributes) : undefined}
          {...popup}
        />
      </Menu.Positioner>
    </Menu.Portal>
  )
}

/** The trigger names a menu unless the caller does. A dialog that is opened from there still has to find it. */
function renderNamedMenu(label: string, { 'aria-labelledby': triggerId, ...popup }: ComponentProps<'div'>) {
  // `aria-labelledby` would win over `aria-label`, so it is taken out. Its id lives on in
  // `data-trigger`, where the modal layer looks first for the button that gets the focus back when
  // a dialog closes.
  return <div role="menu" data-trigger={triggerId} aria-label={label} {...popup} />
}

interface ItemProps extends ComponentProps<typeof Menu.Item> {
  /** Lines the entry up with radio items. */
  inset?: boolean
  variant?: 'default' | 'destructive'
}

export function DropdownMenuItem({ inset, variant = 'default', ...props }: ItemProps) {
  return (
    <Menu.Item data-slot="dropdown-menu-item" data-inset={inset ? '' : undefined} data-variant={variant} {...props} />
  )
}

export function DropdownMenuRadioItem(props: ComponentProps<typeof Menu.RadioItem>) {
  // Choosing a value closes the menu, unless the caller passes `closeOnClick` as false: the spread
  // comes last.
  return <Menu.RadioItem data-slot="dropdown-menu-radio-item" closeOnClick {...props} />
}

export function DropdownMenuLabel(attributes: ComponentProps<'div'>) {
  return <div data-slot="dropdown-menu-label" {...attributes} />
}

export function DropdownMenuSeparator(attributes: ComponentProps<'hr'>) {
  return <hr data-slot="dropdown-menu-separator" {...attributes} />
}

export const ContextMenu = BaseContextMenu.Root
export const ContextMenuTrigger = BaseContextMenu.Trigger

/**
 * Unlike in the dropdown, all props go to the popup, so a caller can't change the positioner.
 */
export function ContextMenuContent(props: ComponentProps<typeof Menu.Popup>) {
  return (
    <BaseContextMenu.Portal container={usePortalContainer()}>
      <BaseContextMenu.Positioner {...asPopover} collisionPadding={8}>
        <BaseContextMenu.Popup data-slot="context-menu-content" {...props} />
      </BaseContextMenu.Positioner>
    </BaseContextMenu.Portal>
  )
}

export function ContextMenuItem(props: ItemProps) {
  // The slot given here replaces the dropdown's, because `DropdownMenuItem` spreads its props
  // after its own. A caller's slot replaces both.
  return <DropdownMenuItem data-slot="context-menu-item" {...props} />
}
