/*
 * Connects two channels to the plan services. Both require a local session first and then compare
 * the caller's revision with the account's, so a page loaded under an earlier session can't act on
 * the present one. Local plan requests then run through a table of handlers by kind, while
 * migration requests come down to two operations.
 */
import type { AnswersOf } from '../../common/bridge/index.ts'
import { DesktopError, invalidInput, standardError } from '../../common/errors/index.ts'
import { isCloudPlanId } from '../../common/plans/index.ts'
import { fieldsOf, textOf } from '../../lib/pure/records.ts'
import type { AccountClient } from '../account/index.ts'
import { answerByKind, type KindHandlers, type RegisterHandler } from '../core/index.ts'
import type { CloudPlansService } from './cloud/cloud-plans-service.ts'
import type { LocalPlanService } from './local/local-plan-service.ts'
import type { PlanMigration } from './migration/plan-migration.ts'

interface LocalPlanChannelDependencies {
  account: AccountClient
  local: LocalPlanService
  /** The enterprise edition has none. */
  cloud?: CloudPlansService
}

export function registerLocalPlanChannel(registerHandler: RegisterHandler, dependencies: LocalPlanChannelDependencies) {
  const { account, local, cloud } = dependencies
  const { proposals, executions } = local
  // Asked anew for each request, so the handlers act for the account of that moment.
  const owner = () => account.accountKey()

  // For the three proposal kinds, the form of the id picks the service. A cloud id goes to
  // `cloud`, which needs no owner; other ids go to the local proposals. Without `cloud`, even a
  // cloud id is looked up locally.
  const handlers: KindHandlers<AnswersOf<'vrd:local-plan'>> = {
    'read-draft': () => local.readWorkspaceDraft(owner()),
    'write-draft': ({ value }) => local.writeWorkspaceDraft(value, owner()),
    list: filter => local.list(filter, owner()),
    get: ({ planId }) => local.get(planId, owner()),
    'proposal-status': ({ proposalId: id, planId }) =>
      cloud && isCloudPlanId(id) ? cloud.proposalStatus(id) : proposals.status(id, planId, owner()),
    'confirm-proposal': ({ proposalId: id }) =>
      cloud && isCloudPlanId(id) ? cloud.decision(id, 'confirm') : proposals.confirm(id, owner()),
    'cancel-proposal': ({ proposalId: id }) =>
      cloud && isCloudPlanId(id) ? cloud.decision(id, 'cancel') : proposals.cancel(id, owner()),
    'record-user-result': ({ planId, summary, detail }) =>
      executions.recordUserResult(textOf(planId) ?? '', textOf(summary) ?? '', textOf(detail), owner()),
  }

  registerHandler('vrd:local-plan', async request => {
    await account.requireLocalSession({ allowCached: true })
    const { revision } = fieldsOf(request)
    // Compared after the wait above, during which the revision may have changed. A request without
    // a revision passes.
    if (revision !== undefined && revision !== account.state().revision) throw standardError('SESSION_CHANGED')
    return answerByKind(request, handlers, () => invalidInput('无效的本机计划操作。'))
  })
}

export function registerMigrationChannel(
  registerHandler: RegisterHandler,
  account: AccountClient,
  migration: PlanMigration,
) {
  registerHandler('vrd:cloud-plan-migration', async request => {
    const { kind, revision } = fieldsOf(request)
    // Only `status` may rely on a cached session.
    await account.requireLocalSession({ allowCached: kind === 'status' })
    // Unlike the local plan channel, this one makes no exception for a missing revision. An
    // unknown kind gets the same answer.
    if (revision !== account.state().revision || !['status', 'migrate', 'finish'].some(known => known === kind)) {
      throw new DesktopError('SESSION_CHANGED', '请刷新计划页面。')
    }
    return kind === 'status' ? migration.status() : migration.migrate()
  })
}
