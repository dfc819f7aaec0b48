import { DesktopError } from '../../../common/errors/index.ts'
import { isRecord } from '../../../lib/pure/records.ts'
import { parseJsonBytes } from '../http/service-answer.ts'

interface QaRun {
  environment: string
  runId: string
  generation: number
}

/** Whether a token belongs to a QA run. The signature isn't checked: the answer only ever leads to a sign-out. */
export function isQaToken(token: string, run: QaRun): boolean {
  const claims = parseJsonBytes(Buffer.from(token.split('.')[1] ?? '', 'base64url'))
  if (!isRecord(claims)) throw new DesktopError('QA_SESSION_UNCONFIRMED', '本机 QA 账号状态尚未核对。')
  return (
    claims.qa_environment === run.environment &&
    claims.qa_run === run.runId &&
    Number(claims.qa_generation) <= run.generation
  )
}
