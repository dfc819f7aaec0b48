/*
 * Unpacks three tools straight into the result, repairs their links and gives each a launcher in
 * `bin`, beside the `root` that the launchers look for.
 */
import { join } from 'node:path'
import { mendLinks, writeLauncher } from './relocation.ts'
import type { Workshop } from './workshop.ts'

/** What the sandbox's jobs run: `bin/mafft`, `bin/cd-hit` and `bin/phmmer`. They stay unpacked. */
export async function packPrograms(workshop: Workshop, result: string) {
  const root = join(result, 'root')
  await workshop.unpackPackages(['mafft', 'cd-hit', 'hmmer'], root)
  await mendLinks(workshop, root)
  // The keys serve twice, as file names in `bin` and as the returned list.
  const launchers = {
    mafft: 'MAFFT_BINARIES="$root/usr/lib/mafft/lib/mafft" exec bash "$root/usr/bin/mafft" "$@"',
    'cd-hit': 'exec "$root/usr/bin/cd-hit" "$@"',
    phmmer: 'exec "$root/usr/bin/phmmer" "$@"',
  }
  for (const [name, body] of Object.entries(launchers)) await writeLauncher(join(result, 'bin', name), body)
  return { programs: Object.keys(launchers) }
}
