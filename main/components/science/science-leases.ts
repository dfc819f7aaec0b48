/*
 * Counts the sessions that use a deployment and keeps its folder from being deleted under them.
 * Acquiring notes the folder under a new id, opens a session and returns its variables with a
 * `release`. Releasing forgets the id at once and deletes the session's folders in the background,
 * which `tidied` can wait for. Each change of the count goes to the status board.
 */
import { join } from 'node:path'
import { newId } from '../../../lib/pure/clock.ts'
import type { ScienceLease } from '../../agent/index.ts'
import type { StatusBoard } from '../status-board.ts'
import type { Deployment } from './deployments.ts'
import { openScienceSession } from './science-session.ts'

/**
 * Shared by callers that find nothing installed. It isn't counted as an active session, so its
 * release has nothing to undo.
 */
const notInstalled: ScienceLease = {
  env: {},
  instructions:
    'VRD managed science-base is not installed. For Python or R computation ask the user to prepare the basic computing environment from Apps > Basic computing environment. Do not silently use or install system Python, R or conda.',
  release() {},
}

/** Knows which deployments the agent's runtimes are using. */
export class ScienceLeases {
  /** The deployment's folder, by the lease's id. */
  private readonly held = new Map<string, string>()
  private readonly tidying = new Set<Promise<unknown>>()

  constructor(private readonly dependencies: { root: string; board: StatusBoard }) {}

  holds(folder: string): boolean {
    return [...this.held.values()].includes(folder)
  }

  async acquire(deployment: Deployment | undefined): Promise<ScienceLease> {
    if (!deployment) return notInstalled
    const id = newId()
    // Held before the session is opened, because a cleanup may run during that wait.
    this.held.set(id, deployment.folder)
    this.publish()
    const session = await openScienceSession(this.dependencies.root, deployment, id).catch(error => {
      this.drop(id)
      throw error
    })
    const release = () => {
      // A second release finds the id gone and stops here, so the session is closed once.
      if (!this.drop(id)) return
      // What stays behind is a temporary folder and three small files.
      const closing = session.close().catch(() => {})
      this.tidying.add(closing)
      void closing.then(() => this.tidying.delete(closing))
    }
    return { env: session.env, instructions: instructionsFor(deployment), release }
  }

  /** Waits until the folders of released leases have gone. */
  async tidied(): Promise<void> {
    // The entries can't reject, since errors of closing are swallowed above. A lease released
    // after this call isn't waited for.
    await Promise.all(this.tidying)
  }

  private drop(id: string): boolean {
    const wasHeld = this.held.delete(id)
    this.publish()
    return wasHeld
  }

  private publish(): void {
    this.dependencies.board.publish({ activeSessions: this.held.size })
  }
}

function instructionsFor({ folder, manifest: { version, python, rscript } }: Deployment): string {
  return `Managed science-base ${version}. Python: ${join(folder, python)}. Rscript: ${join(folder, rscript)}. Use these absolute interpreter paths and the provided environment. Do not install or modify packages in this shared environment. Use project files for outputs.`
}
