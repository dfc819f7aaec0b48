import { type Html, section, table } from '../developers/html.ts'
import type { Relay } from './relay.ts'

export function hostSection({ relay: { hosts } }: { relay: Relay }): Html {
  const rows = hosts
    .list()
    .filter(({ kind }) => kind === 'desktop')
    .map(host => [
      host.name,
      host.registration?.scope === 'account-projects' ? 'all projects' : 'one folder',
      host.enabled ? (hosts.isOnline(host) ? 'online' : 'offline') : 'switched off',
    ])
  const note = 'The desktops that a phone could reach. There is no phone here: it could run any command on them.'
  return section('Desktops', note, table(['Name', 'Opens', 'State'], rows))
}
