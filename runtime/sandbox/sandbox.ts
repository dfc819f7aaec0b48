import { type SandboxPolicy, sandboxPolicyOf } from '../../common/runtime/index.ts'
import type { ExtensionHost } from '../extension.ts'
import { programFolder } from '../program-folder.ts'
import type { ThreadFacts, TurnFacts } from '../tools/tool.ts'
import { Bubblewrap } from './bubblewrap.ts'
import { type Confinement, confinementOf } from './confinement.ts'
import { resolveNewRoots, rootNamesOf } from './roots.ts'

const serverPolicy = sandboxPolicyOf('workspace-write')

/** Knows what a turn is confined to, and whether this machine can hold a command to that. */
export class Sandbox {
  private opening: Promise<Bubblewrap | undefined> | undefined

  constructor(private readonly host: Pick<ExtensionHost, 'config' | 'log'>) {}

  /** Nothing for a turn with full access. */
  confinementOf({ permissions, thread }: TurnFacts): Promise<Confinement | undefined> {
    return this.confine(permissions.sandboxPolicy, thread)
  }

  /**
   * Holds a tool server to what commands in this folder may write. It is trusted, and may use the network, but it would
   * follow the links that they make there. Without a sandbox it runs free: the user is then asked before each command.
   */
  async wrapServer(argv: [string, ...string[]], folder: string): Promise<[string, ...string[]]> {
    const { temporary } = rootNamesOf(serverPolicy, folder, this.host.config.commandEnvironment)
    // The folder is a real path. Should a link take its place, nothing in it may be written.
    const roots = resolveNewRoots({ [folder]: folder }, temporary)
    const [bubblewrap, confinement] = await Promise.all([
      this.bubblewrap(),
      this.confine(serverPolicy, { cwd: folder, roots }),
    ])
    if (!bubblewrap || !confinement) return argv
    // The user's own are read-only here. This one is the sandbox's, and nobody else sees it.
    const places = ['XDG_RUNTIME_DIR=/dev/shm', 'XDG_CACHE_HOME=/dev/shm']
    return bubblewrap.wrap(['/usr/bin/env', ...places, ...argv], { ...confinement, network: true }, folder, {
      unixSockets: true,
    })
  }

  private confine(policy: SandboxPolicy, { cwd, roots }: Pick<ThreadFacts, 'cwd' | 'roots'>) {
    const { home, commandEnvironment, guardedFolders, hiddenFolders } = this.host.config
    return confinementOf(policy, {
      cwd,
      roots,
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
