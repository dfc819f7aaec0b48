import type { RemoteAttachment, RemoteScope, RemoteWorkspaceOperation } from '../../../common/remote/index.ts'
import type { SessionContext } from '../../sessions/index.ts'
import { type IsLive, RemoteAccess } from '../workspace/remote-access.ts'

/** Fetches the bytes from wherever the client has uploaded them. Their size and digest are checked afterwards. */
export type ReadAttachment = (attachment: RemoteAttachment, operationId: string) => Promise<Uint8Array>

export interface OperationDependencies {
  context: SessionContext
  operation: RemoteWorkspaceOperation
  scope: RemoteScope
  isLive: IsLive
  folder?: string
  readAttachment?: ReadAttachment
}

/** One operation whose turn in the manager's queue has come. */
export class OperationStep extends RemoteAccess {
  readonly operation: RemoteWorkspaceOperation
  readonly folder: string | undefined
  readonly readAttachment: ReadAttachment | undefined
  mayHaveEffect = false

  constructor(dependencies: OperationDependencies) {
    super(dependencies)
    this.operation = dependencies.operation
    this.folder = dependencies.folder
    this.readAttachment = dependencies.readAttachment
  }

  /** The last check at which a closed host or another account can still mean that nothing was done. */
  beginEffect(): void {
    this.check()
    this.mayHaveEffect = true
  }

  /** Saves the state, and tells the window. */
  async publish(): Promise<void> {
    await this.after(this.context.persist())
    this.context.events.emit('change')
  }
}
