/*
 * Builds the table of registered desktops for the developers' page, leaving out cloud computers.
 */
import { type Html, section, table } from '../developers/html.ts'
import type { Host } from './hosts.ts'
import type { Relay } from './relay.ts'

export function hostSection({ relay: { hosts } }: { relay: Relay }): Html {
  const stateOf = (host: Host) => {
    // Checked first because `isOnline` is false for a disabled host too, which would then read as
    // merely offline.
    if (!host.enabled) return 'switched off'
    return hosts.isOnline(host) ? 'online' : 'offline'
  }
  // A desktop without a stored registration is listed as opening one folder.
  const rows = hosts
    .list()
    .filter(({ kind }) => kind === 'desktop')
    .map(host => [
      host.name,
      host.registration?.scope === 'account-projects' ? 'all projects' : 'one folder',
      stateOf(host),
    ])
  const note = 'The desktops that a phone could reach. There is no phone here: it could run any command on them.'
  return section('Desktops', note, table(['Name', 'Opens', 'State'], rows))
}
