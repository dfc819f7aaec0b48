/*
 * Turns each request from the window into a ledger entry. Every public method hands the ledger a
 * callback holding its checks and side effects, which the ledger runs in a database transaction
 * and only for an operation id that is new to the account. A repeat therefore causes nothing
 * twice, and a refusal thrown in the callback leaves no entry. The returned status decides whether
 * work remains: `applied` closes the entry at once, while `pending`, `dispatched` and `accepted`
 * keep it open.
 */
import { offers } from '../offers.ts'
import type { ShutdownRequest } from '../power.ts'
import { refusal } from '../refusals.ts'
import { type Computer, isComingUp } from '../registry.ts'
import type { Lifecycle, NewProject, Submission, WorkspaceOperation } from '../schemas.ts'
import type { DispatcherDependencies } from './dispatcher.ts'
import type { Entry, NewEntry } from './ledger.ts'
import type { SubmissionEntry } from './submission.ts'

/** Checks each new operation of the window, and writes it down. A repeat gets the entry as it stands now. */
export class Intake {
  constructor(private readonly dependencies: DispatcherDependencies) {}

  newProject(accountId: number, request: NewProject): Entry {
    const { ledger, power } = this.dependencies
    // The computer may not exist yet, so the address is a fixed word; a given `computer_id` still
    // counts in the fingerprint as part of the request.
    return ledger.once(accountId, 'tasks', request, () => {
      const { id } =
        'computer_id' in request
          ? power.start(accountId, request.computer_id, request)
          : power.create(accountId, request)
      return { computerId: id, kind: 'new-project', body: { name: request.name }, status: 'pending' }
    })
  }

  lifecycle(computer: Computer, request: Lifecycle): Entry {
    const { power } = this.dependencies
    return this.once(computer, request.action, request, () => {
      if (request.action === 'start') power.start(computer.accountId, computer.id, request)
      else power.stop(computer.accountId, computer.id)
      // Power has at most moved the computer to `starting` or `stopping` by now, so the entry
      // stays open.
      return { body: {}, status: 'dispatched' }
    })
  }

  shutdown(computer: Computer, request: ShutdownRequest & { operation_id: string }): Entry {
    return this.once(computer, 'shutdown', request, () => {
      // A plan at revision 3 gives 4 here. A repeat reads that 4 from the ledger instead of
      // failing the revision check.
      const { shutdownRevision } = this.dependencies.power.scheduleShutdown(computer, request)
      return { body: {}, status: 'applied', result: { revision: shutdownRevision } }
    })
  }

  submission(computer: Computer, request: Submission): Entry {
    const { operation_id, project_id, attachment_ids } = request
    return this.once(computer, 'submission', request, () => {
      if (!offers[computer.offerId].startsForMessage) throw refusal('CLOUD_RUNTIME_UPGRADE_REQUIRED')
      const attachments = this.dependencies.attachments.take(computer.id, project_id, attachment_ids, operation_id)
      // The whole request is kept, because the later steps need its consent to start the computer
      // and its text to send.
      return { body: { ...request, attachments }, status: 'accepted' }
    })
  }

  /** The request itself goes only to the relay, which forgets the answers in it once they are delivered. */
  workspace(computer: Computer, request: WorkspaceOperation, hasActivePlan = () => false): Entry {
    const { relay, attachments } = this.dependencies
    const { attachment_ids, ...operation } = request
    const { operation_id, kind, project_id } = operation
    return this.once(computer, 'workspace', request, () => {
      // Unlike a submission, this doesn't start a computer that is off.
      if (computer.state !== 'ready') {
        throw refusal(isComingUp(computer) ? 'CLOUD_COMPUTER_NOT_READY' : 'CLOUD_COMPUTER_UNAVAILABLE')
      }
      if (kind === 'project.archive' && hasActivePlan()) throw refusal('PROJECT_ACTIVE_PLAN')
      // An open submission has yet to reach its project, so archiving must wait for it.
      if (kind === 'project.archive' && this.hasWaitingMessage(computer, project_id)) {
        throw refusal('PROJECT_PENDING_SUBMISSION')
      }
      const files = attachment_ids && attachments.take(computer.id, project_id, attachment_ids, operation_id)
      relay.operations.enqueue(computer.id, { ...operation, attachments: files }, 'CLOUD_IDEMPOTENCY_CONFLICT')
      return { body: { operation_id, kind }, status: 'pending' }
    })
  }

  private hasWaitingMessage({ id }: Computer, projectId: string): boolean {
    // The open entries are those of all accounts, hence the filter by computer.
    const messages = this.dependencies.ledger.listOpen().filter(it => it.kind === 'submission' && it.computerId === id)
    return (messages as SubmissionEntry[]).some(({ body }) => body.project_id === projectId)
  }

  private once(
    { id, accountId }: Computer,
    kind: Entry['kind'],
    request: { operation_id: string },
    begin: () => Omit<NewEntry, 'computerId' | 'kind'>,
  ): Entry {
    // With the computer and kind in the address, an operation id reused for another computer or
    // kind is a conflict, not a repeat.
    return this.dependencies.ledger.once(accountId, `${id} ${kind}`, request, () => ({
      ...begin(),
      computerId: id,
      kind,
    }))
  }
}
