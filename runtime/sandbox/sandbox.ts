import type { ExtensionHost } from '../extension.ts'
import { programFolder } from '../program-folder.ts'
import type { TurnFacts } from '../tools/tool.ts'
import { Bubblewrap } from './bubblewrap.ts'
import { type Confinement, confinementOf } from './confinement.ts'

/** Knows what a turn is confined to, and whether this machine can hold a command to that. */
export class Sandbox {
  private opening: Promise<Bubblewrap | undefined> | undefined

  constructor(private readonly host: Pick<ExtensionHost, 'config' | 'log'>) {}

  /** Nothing for a turn with full access. */
  confinementOf({ permissions, thread }: TurnFacts): Promise<Confinement | undefined> {
    const { home, commandEnvironment, guardedFolders, hiddenFolders } = this.host.config
    return confinementOf(permissions.sandboxPolicy, {
      cwd: thread.cwd,
      roots: thread.roots,
      environment: commandEnvironment,
      // What is written into the first two would later run outside the sandbox.
      guardedFolders: [home, programFolder, ...guardedFolders],
      hiddenFolders,
    })
  }

  /** Nothing when commands can't be sandboxed here. */
  bubblewrap(): Promise<Bubblewrap | undefined> {
    this.opening ??= Bubblewrap.open(this.host.config.home).catch(error => {
      this.host.log('sandbox-unavailable', { reason: String(error) })
      return undefined
    })
    return this.opening
  }
}
