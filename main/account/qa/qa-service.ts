/*
 * Talks to the QA service over HTTP on behalf of one binding at a time. Each public method builds
 * a path and the header for the panel or the cleanup token, and hands them to one private method
 * that sends the request, reads the answer and checks it against a schema. Failures come out as a
 * DesktopError, whether the id, the status or the shape of the answer is at fault. Nothing is kept
 * between calls but the origin.
 */
import * as v from 'valibot'
import { qaRunSchema } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { type Refusal, ServiceAnswer } from '../http/service-answer.ts'
import type { Pairing, QaBinding } from './qa-record.ts'

const timeoutMs = 12_000
/**
 * Shared by an answer that can't be read, one that is too large and one that fails its schema, so
 * callers can't tell these apart.
 */
const unreadable: Refusal = ['INVALID_SERVICE', 'QA 操作尚未完成。']
const bodyLimit = { limitBytes: 1024 * 1024, tooLarge: unreadable }
const build_id = 'vrd-qa'

const joinSchema = v.object({
  binding_id: v.string(),
  run: qaRunSchema,
  panel_token: v.string(),
  cleanup_token: v.string(),
  access_token: v.string(),
})

const inboxSchema = v.object({ items: v.array(v.object({ code: v.string(), expires_at: v.number() })) })

/**
 * Flags that are missing or null are read as false, and missing account ids as an empty list. The
 * generation has no default, so an answer without it is refused. The job id may stay null or
 * undefined, and callers must test for it.
 */
const revocationSchema = v.object({
  revoked: v.nullish(v.boolean(), false),
  generation: v.number(),
  /** The service waits for an execution receipt. */
  frozen: v.nullish(v.boolean(), false),
  destroyed: v.nullish(v.boolean(), false),
  cleanup_job_id: v.nullish(v.string()),
  account_ids: v.nullish(v.array(v.unknown()), []),
})

export type QaRevocation = v.InferOutput<typeof revocationSchema>

/** The six requests of the QA service. They carry the binding's tokens, and never the account's. */
export class QaService {
  constructor(private readonly origin: string) {}

  /**
   * No binding exists yet, so no token header is sent. The ticket and the pairing travel in the
   * body, and the tokens for later requests come back in the answer.
   */
  exchange(ticket: string, pairing: Pairing) {
    return this.json('/joins/exchange', joinSchema, {}, { ticket, ...pairing })
  }

  /**
   * Being async matters here: pathId throws at once on a bad id, and this turns the throw into a
   * rejected promise like any other failure.
   */
  async readRun(binding: QaBinding) {
    return this.json(`/runs/${pathId(binding.run.id)}/panel`, qaRunSchema, forPanel(binding))
  }

  async readInbox(binding: QaBinding) {
    return (await this.json(`/runs/${pathId(binding.run.id)}/panel/inbox`, inboxSchema, forPanel(binding))).items
  }

  async readRevocation(binding: QaBinding) {
    return this.json(`/installations/${pathId(binding.binding_id)}/revocations`, revocationSchema, forCleanup(binding))
  }

  async sendExecutionReceipt(binding: QaBinding, generation: number, state: 'stopped' | 'unconfirmed'): Promise<void> {
    const path = `/installations/${pathId(binding.binding_id)}/execution-receipt`
    // The content of the answer is of no interest, so the schema takes anything; a good status
    // with a readable body is enough.
    await this.json(path, v.unknown(), forCleanup(binding), { generation, state, build_id })
  }

  /** It says "unconfirmed", since the desktop deletes nothing of the run's accounts. */
  async sendDeviceReceipt(binding: QaBinding, jobId: string, account_ids: unknown[]): Promise<void> {
    const receipt = { binding_id: binding.binding_id, state: 'unconfirmed', build_id, account_ids }
    await this.json(`/cleanup-jobs/${pathId(jobId)}/device-receipts`, v.unknown(), forCleanup(binding), receipt)
  }

  private async json<Answer>(
    path: string,
    schema: v.GenericSchema<unknown, Answer>,
    headers: Record<string, string>,
    body?: object,
  ): Promise<Answer> {
    // The body decides the method: the exchange and both receipts are sent as POST, the three
    // reads as GET. Without a body the field stays undefined, since fetch refuses a GET that has
    // one.
    const response = await fetchWithoutRedirects(`${this.origin}/api/qa/v1${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(timeoutMs),
    })
    // The body is read before the status is looked at, because a refused request explains itself
    // in the body and requestFailed needs that content.
    const content = await new ServiceAnswer(response, () => {}).json(bodyLimit, unreadable)
    if (!response.ok) throw requestFailed(content)
    const answer = v.safeParse(schema, content)
    if (!answer.success) throw new DesktopError(...unreadable)
    return answer.output
  }
}

/** Ids come from the service, and none may lead a request to another path. */
function pathId(id: string): string {
  // Exactly 32 lowercase hex digits, so slashes, dots, question marks and percent signs can't get
  // into the path. An uppercase digit is refused too.
  if (!/^[0-9a-f]{32}$/.test(id)) throw new DesktopError('NOT_FOUND', '此安装包未开启 QA。')
  return id
}

function forPanel({ panel_token }: QaBinding) {
  return { 'X-QA-Panel': panel_token }
}

function forCleanup({ cleanup_token }: QaBinding) {
  return { 'X-QA-Cleanup': cleanup_token }
}

function requestFailed(content: unknown): DesktopError {
  const { code } = fieldsOf(fieldsOf(content).detail)
  // A code of capitals and underscores after QA_ becomes the message itself, so that callers can
  // recognise it. A code such as QA_2 or qa_gone doesn't match and gives way to the general text.
  const isQaCode = typeof code === 'string' && /^QA_[A-Z_]+$/.test(code)
  return new DesktopError('QA_REQUEST_FAILED', isQaCode ? code : 'QA 操作尚未完成。')
}
