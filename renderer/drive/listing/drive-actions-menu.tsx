/*
 * Draws the actions of one node, as icon buttons or partly behind a menu. The actions bring their
 * own label, state and run function, so both forms behave alike and differ in looks alone.
 */
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  IconButton,
} from '../../ui/index.ts'
import type { DrivePageStore } from '../page/drive-page-store.ts'
import type { RowAction } from '../page/node-actions.ts'
import { useMenuWhileActive } from '../page/use-menu-while-active.ts'

interface ActionsProps {
  page: DrivePageStore
  /** The node's. */
  name: string
  actions: RowAction[]
}

/** In a narrow panel all but the download fold into a menu. */
export function DriveActionsMenu({ page, name, actions, isWide }: ActionsProps & { isWide: boolean }) {
  // Of three actions with a download among them, a narrow panel shows one button and folds two.
  // Without a download it folds all three.
  const direct = actions.filter(({ id }) => isWide || id === 'download')
  // What isn't shown directly goes into the menu, in the same order. In a wide panel nothing is
  // left, and the menu is dropped.
  const folded = actions.filter(action => !direct.includes(action))
  return (
    <span className="vrd-drive-actions">
      {direct.map(({ id, label, icon, danger, disabled, run }) => (
        <IconButton
          key={id}
          variant={danger ? 'danger' : 'ghost'}
          label={`${label} ${name}`}
          title={label}
          icon={icon}
          disabled={disabled}
          onClick={run}
        />
      ))}
      {folded.length > 0 && <FoldedActions page={page} name={name} actions={folded} />}
    </span>
  )
}

/**
 * The labels carry the node's name because several rows have the same buttons, and a screen reader
 * has to tell them apart.
 */
function FoldedActions({ page, name, actions }: ActionsProps) {
  return (
    <DropdownMenu {...useMenuWhileActive(page)}>
      <DropdownMenuTrigger render={<IconButton label={`更多操作 ${name}`} title="更多操作" icon="Ellipsis" />} />
      <DropdownMenuContent aria-label={`${name}操作`} align="end">
        {actions.map(({ id, label, icon, danger, disabled, run }) => (
          <DropdownMenuItem key={id} variant={danger ? 'destructive' : 'default'} disabled={disabled} onClick={run}>
            <Icon name={icon} />
            {label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
