/*
 * Renders the registry's computers as a table for developers, with a note that depends on whether
 * this machine can confine them.
 */
import { type Html, section, table } from '../developers/html.ts'
import type { Computers } from './computers.ts'

export function computerSection({ computers }: { computers: Computers }): Html {
  // One without a stop reason gets an empty cell.
  const rows = computers.registry.list().map(({ name, id, state, stopReason }) => [name, id, state, stopReason ?? ''])
  const note = computers.isEnabled()
    ? 'Each is a confined program on this machine, and ends with the services.'
    : 'They need bubblewrap, and the programs that `npm start` builds.'
  return section('Cloud computers', note, table(['Name', 'Id', 'State', 'Stopped for'], rows))
}
