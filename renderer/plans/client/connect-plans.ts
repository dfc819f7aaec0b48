/*
 * Gives the plans client its way to the service and to storage, both through the desktop bridge
 * and both bound to one account revision. Failures become a `PlanRequestError`, and the status it
 * carries or lacks decides what happens to a pending operation.
 */
import type { BusinessReply } from '../../../common/account/index.ts'
import type { BridgeResult, DesktopApi } from '../../../common/bridge/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { parseJson, textOf } from '../../../lib/pure/records.ts'
import { askDesktop, refusalDetail } from '../../base/index.ts'
import { CloudPlansClient } from './cloud-plans-client.ts'
import { PlanRequestError, unreadableAnswer } from './plan-request-error.ts'

/** The client of one account revision. Under any other the desktop refuses it. */
export function connectPlans(desktop: DesktopApi, revision: number): CloudPlansClient {
  return new CloudPlansClient({
    id: newId,
    async request(path, method, body) {
      const result = await askDesktop(() =>
        desktop.businessRequest({ path: `/plans/v1${path}`, method, body, revision }),
      )
      // No status is passed: this failure doesn't tell what the service did, so a change stays in
      // the journal.
      if (!result.ok) throw new PlanRequestError(result.message, result.code)
      return bodyOf(result.value)
    },
    storage: {
      read: key => askDrafts(() => desktop.businessDraft({ kind: 'read', key, revision })),
      write: (key, value) => askDrafts(() => desktop.businessDraft({ kind: 'write', key, value, revision })),
    },
  })
}

function bodyOf({ status, bytes }: BusinessReply): unknown {
  const body = parseJson(new TextDecoder().decode(bytes))
  // Without its status: a proxy's page of errors says nothing about what the service has done.
  if (body === undefined) throw unreadableAnswer()
  if (status < 400) return body
  // Here the body was readable, so the status goes along. The client's final refusals and the 404
  // in `recover` rest on it.
  const { message, code } = refusalDetail(body)
  throw new PlanRequestError(textOf(message) || '计划操作尚未完成。', textOf(code), status)
}

/**
 * Without a status, a failure of storage can't pass for a refusal by the service.
 */
async function askDrafts(call: () => Promise<BridgeResult<unknown>>): Promise<unknown> {
  const result = await askDesktop(call)
  if (!result.ok) throw new PlanRequestError(result.message)
  return result.value
}
