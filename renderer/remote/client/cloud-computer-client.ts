/*
 * Sends the requests of the cloud computer service and checks their answers. Each public method
 * picks a path, a body and a schema, and nearly all hand these to the private `get` or `post`,
 * which put the service root in front and add the revision and abort signal given at construction.
 * An answer that doesn't fit its schema rejects the promise, just as a failed request does.
 * Nothing is retried or kept here, so repeating a call is up to the caller.
 */
import * as v from 'valibot'
import type { RemoteQuery, RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import { dropMisfits } from '../../../lib/pure/drop-misfits.ts'
import { DesktopRequestClient } from '../../base/index.ts'
import * as records from './records.ts'

/**
 * Has no slash at its end, because the paths joined to it begin with one.
 */
export const cloudServiceRoot = '/cloud-computers/v1'

export type PowerAction = 'start' | 'stop'

export interface ShutdownRequest {
  operation_id: string
  epoch: number
  expected_revision: number
  /** Null cancels the plan. */
  after_minutes: number | null
}

const ofComputer = (computerId: string, rest: string) => `/computers/${computerId}/${rest}`
/**
 * Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
 */
const ofSession = (computerId: string, id: string) => ofComputer(computerId, `sessions/${encodeURIComponent(id)}`)

/** The cloud computer service, for one account revision. The `operation_id` in a body makes a repeat harmless. */
export class CloudComputerClient {
  /**
   * Goes along with each request, so aborting the one signal ends whatever this client still has
   * under way.
   */
  private readonly options: { revision: number; signal?: AbortSignal }

  constructor(revision: number, signal?: AbortSignal) {
    this.options = { revision, signal }
  }

  catalog() {
    return this.get(records.catalogSchema, '/catalog')
  }

  billing() {
    return this.get(records.billingSchema, '/billing/snapshot')
  }

  /**
   * The schema accepts anything, so the caller gets `unknown` and has to narrow it.
   */
  usage(before?: string) {
    return this.get(v.unknown(), '/billing/usage', { before })
  }

  billingPreferences(body: { revision: number; allow_advance: boolean }) {
    return this.post(records.billingSchema, '/billing/preferences', body)
  }

  shutdown(computerId: string, body: ShutdownRequest) {
    return this.post(records.outcomeSchema, ofComputer(computerId, 'shutdown'), body)
  }

  computers() {
    return this.get(records.computerListSchema, '/computers')
  }

  receipt(operationId: string) {
    return this.get(records.receiptSchema, `/operations/${operationId}`)
  }

  taskReceipt(operationId: string) {
    return this.get(records.taskSubmissionSchema, `/task-submissions/${operationId}`)
  }

  workspace(computerId: string): Promise<records.CloudWorkspace> {
    return this.get(records.workspaceSchema, ofComputer(computerId, 'workspace'))
  }

  /**
   * The schema checks only that the snapshot is an object and what its `unavailable` holds. The
   * other fields pass through unchecked, and the cast merely gives them a type. They are partial
   * because a missing snapshot becomes `{}`.
   */
  read(computerId: string, sessionId: string, cursor?: string) {
    const answer = this.get(records.readAnswerSchema, ofSession(computerId, sessionId), { cursor })
    return answer as Promise<records.CloudReadAnswer<Partial<RemoteSessionSnapshot>>>
  }

  projectQuery<Snapshot>(computerId: string, projectId: string, query: RemoteQuery) {
    return this.ask<Snapshot>(ofComputer(computerId, `projects/${encodeURIComponent(projectId)}/files/query`), query)
  }

  query<Snapshot>(computerId: string, sessionId: string, query: RemoteQuery) {
    return this.ask<Snapshot>(`${ofSession(computerId, sessionId)}/query`, query)
  }

  /**
   * The parameters in snake case double as the names of the form fields, so renaming one changes
   * the request.
   */
  upload(computerId: string, project_id: string, session_id: string, file: File, upload_id: string) {
    const form = formOf({ file, project_id, session_id, upload_id })
    return this.post(records.attachmentSchema, ofComputer(computerId, 'attachments'), form)
  }

  /** A file for a task submission, which may be uploaded while the computer is stopped. */
  taskInput(computerId: string, project_id: string, file: File, upload_id: string) {
    const form = formOf({ file, project_id, upload_id })
    return this.post(records.attachmentSchema, ofComputer(computerId, 'task-inputs'), form)
  }

  /**
   * Goes round `get`, since a blob has no schema to meet, and therefore adds the service root
   * itself.
   */
  attachment(computerId: string, attachmentId: string): Promise<Blob> {
    const path = cloudServiceRoot + ofComputer(computerId, `attachments/${attachmentId}/content`)
    return DesktopRequestClient.get(path, { ...this.options, responseType: 'blob' })
  }

  operation(computerId: string, body: { operation_id: string; kind: string }) {
    return this.post(records.receiptSchema, ofComputer(computerId, 'operations'), body)
  }

  /**
   * The consent fields lie flat beside the action: with those of `billingConsentFields` a body is
   * `{ operation_id, action: 'start', billing_rules_version: 'r1', tariff_version: 1 }`. They are
   * spread last, so a field of the same name would win.
   */
  lifecycle(computerId: string, action: PowerAction, operation_id: string, consent: object = {}) {
    return this.post(records.receiptSchema, ofComputer(computerId, 'lifecycle'), { operation_id, action, ...consent })
  }

  /**
   * A fulfilled promise doesn't mean that the computer has answered: the caller must look at
   * `updated_at` and `pending`, as `pollCloudQuery` does. `Snapshot` is the caller's word and
   * isn't checked.
   */
  private ask<Snapshot>(path: string, query: RemoteQuery) {
    return this.post(records.readAnswerSchema, path, query) as Promise<records.CloudReadAnswer<Snapshot>>
  }

  private async get<Answer>(
    schema: v.GenericSchema<unknown, Answer>,
    path: string,
    params?: Record<string, string | undefined>,
  ): Promise<Answer> {
    // What `dropMisfits` returns is ignored, so it counts only for what it does to this very
    // object, and it has to run before the parse. `post` has no such step.
    const answer = await DesktopRequestClient.get(cloudServiceRoot + path, { ...this.options, params })
    dropMisfits(schema, answer)
    return v.parse(schema, answer)
  }

  private async post<Answer>(schema: v.GenericSchema<unknown, Answer>, path: string, body: unknown): Promise<Answer> {
    // The parse comes after the service has replied, so a rejection from it doesn't show that the
    // operation was not carried out.
    return v.parse(schema, await DesktopRequestClient.post(cloudServiceRoot + path, body, this.options))
  }
}

function formOf(fields: Record<string, string | File>): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  return form
}
