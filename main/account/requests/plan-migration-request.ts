import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import type { AccountClient } from '../session/account-client.ts'

interface PlanMigrationCall {
  /** The legacy plan whose move is acknowledged, or null to import one. */
  id: string | null
  body: object
  credential: string
  /** Whether the credential is this computer's host token, and not the migration's own proof. */
  isHostToken?: boolean
}

const timeoutMs = 20_000
const answerLimitBytes = 8 * MiB

export async function planMigrationRequest(account: AccountClient, call: PlanMigrationCall): Promise<unknown> {
  const { id, body, credential, isHostToken } = call
  if ((id !== null && !matches(id, /^[a-f0-9]{32}$/)) || !matches(credential, /^[a-f0-9]{64}$/)) {
    throw new Error('INVALID_INPUT')
  }
  // No user reads these failures, so they carry their code as their message.
  const fence = account.fence('SESSION_CHANGED')
  await account.requireSession()
  const path = id === null ? '/api/plans/v1/migrations' : `/api/plans/v1/migrations/${id}/ack`
  const headers = { [isHostToken ? 'X-VRD-Host-Token' : 'X-VRD-Migration-Proof']: credential }
  return account.send(fence, path, { json: body, headers, timeoutMs }, async answer => {
    const value = await answer.findJson(answerLimitBytes)
    if (answer.ok && value !== undefined) return value
    const { code } = fieldsOf(fieldsOf(value).detail)
    throw new DesktopError(matches(code, /./) ? code : 'PLAN_MIGRATION_FAILED', '迁移回执尚未确认，请重试核对。')
  })
}
