/*
 * Sets up a fake plans service with working default answers, and opens pages on it for the store
 * tests. The service, its answers and the drafts are shared by whatever `connect` and `open`
 * return, so a later page can read what an earlier one stored.
 */
import { type CloudPlan, plansContract } from '../../../common/plans/index.ts'
import { aCloudPlan, aPlanTarget } from '../../../common/plans/plans.fixture.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { aPageWithService, started } from '../../account/scripted-service.fixture.ts'
import { pass } from '../../base/page.fixture.ts'
import { connectPlans } from '../client/connect-plans.ts'
import { PlansStore } from './plans-store.ts'

export const plan = aCloudPlan()

export const aPlansPage = (items: CloudPlan[], revision = 1) => ({ contract: plansContract, revision, items })

/**
 * A function of the request's body, because the answer has to carry the `operation_id` that was
 * sent.
 */
export const applied = (result?: unknown) => (body: unknown) => ({
  contract: plansContract,
  operation_id: fieldsOf(body).operation_id,
  status: 'applied',
  result,
})

/** A service with one plan. Every page that is opened is a new life of the window, on the same drafts. */
export function aPlansService(answers: Record<string, unknown> = {}) {
  // Answers that a test passes come last and replace the default of the same address.
  const service = aPageWithService({
    'GET /capabilities': { contract: plansContract, enabled: true, writable: true },
    'GET /targets': { items: [aPlanTarget()] },
    'GET /v1/plans': aPlansPage([plan]),
    'GET /proposals': { items: [] },
    'GET /changes': { items: [] },
    'GET /runs': { items: [] },
    ...answers,
  })
  const drafts = new MemoryDrafts()
  drafts.serveOn(service.fake)
  const connect = () => connectPlans(service.fake.desktop, 1)
  async function open() {
    const page = started(new PlansStore(connect()))
    // `activate` returns the function that leaves the page again. It is put on the store as
    // `leave`, so that a test can end one life before it opens the next.
    const leave = page.activate()
    await pass()
    return Object.assign(page, { leave })
  }
  return { ...service, drafts, connect, open }
}
