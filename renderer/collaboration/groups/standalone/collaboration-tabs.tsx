/*
 * Draws the tabs that switch between direct messages, groups and notifications. It holds no state:
 * the caller passes the active workspace in and receives the chosen one through `onSelect`.
 */
import type { CollaborationBootstrap } from '../../../../common/collaboration/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { TabList } from '../../../ui/index.ts'
import type { Workspace } from '../../page/inbox-selection.ts'

interface CollaborationTabsProps {
  bootstrap: CollaborationBootstrap
  active: Workspace
  onSelect: (workspace: Workspace) => void
}

export function CollaborationTabs({ bootstrap, active, onSelect }: CollaborationTabsProps) {
  const { translate } = useMessages('collaboration')
  const tabs = [
    { id: 'direct', label: translate('direct.tab') },
    { id: 'groups', label: translate('group.tab') },
    { id: 'notifications', label: translate('notification.tab') },
  ] as const
  // Drops the groups tab unless the bootstrap enables groups; the other two are offered either
  // way.
  const offered = tabs.filter(({ id }) => id !== 'groups' || bootstrap.groups_enabled)
  return <TabList label={translate('workspaceTabs')} tabs={offered} selected={active} onSelect={onSelect} />
}
