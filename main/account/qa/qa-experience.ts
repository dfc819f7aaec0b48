/*
 * Carries out QA actions one after another over a single stored record. A hand-over code is
 * exchanged for a binding and an access token; the binding is saved and the token signs the
 * desktop in. Later refreshes ask the service about each binding, sign out where it was revoked
 * and send receipts. Every action that succeeds answers with the state built from the record, to
 * which the inbox adds its codes. The private methods take no lock of their own and rely on being
 * run from the queue.
 */
import { type EnabledQaExperience, unexpiredCodes } from '../../../common/account/index.ts'
import type { ServiceEnvironment } from '../../../common/build.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { SealedStore } from '../../../lib/files/sealed-store.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { fieldsOf, isTextBetween, parseJson } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import {
  currentBinding,
  newQaRecord,
  pairingOf,
  type QaBinding,
  type QaExperienceRecord,
  withChanged,
  withJoined,
} from './qa-record.ts'
import { type QaRevocation, QaService } from './qa-service.ts'

interface QaExperienceDependencies {
  qa: ServiceEnvironment
  file: SealedStore<QaExperienceRecord>
  platform: NodeJS.Platform
  clock: Clock
  /** Signs the desktop in. */
  join(accessToken: string): Promise<void>
  /** Signs the desktop out, if its session is of that binding's run. */
  revoke(binding: QaBinding): Promise<void>
}

/** This installation's part in QA runs: it joins them, shows their inbox, and leaves those that are revoked. */
export class QaExperience {
  /**
   * Actions load the record, wait for the service and then save. Two at once could each start from
   * the same record, and the later save would undo the earlier.
   */
  private readonly queue = new SerialQueue()
  private readonly service: QaService
  /**
   * Undefined until first needed, and afterwards equal to what was last read or written.
   */
  private record?: QaExperienceRecord

  constructor(private readonly dependencies: QaExperienceDependencies) {
    this.service = new QaService(dependencies.qa.origin)
  }

  action(request: unknown): Promise<EnabledQaExperience> {
    return this.queue.run(() => this.perform(fieldsOf(request)))
  }

  private perform({ kind, ticket }: Record<string, unknown>): Promise<EnabledQaExperience> {
    switch (kind) {
      case 'state':
        return this.state()
      case 'join':
        return this.join(ticket)
      case 'inbox':
        return this.inbox()
      case 'refresh':
        return this.refresh()
      default:
        throw invalidInput('无效的 QA 操作。')
    }
  }

  private async state(): Promise<EnabledQaExperience> {
    const record = await this.load()
    const run = currentBinding(record)?.run
    const { environment } = this.dependencies.qa
    // Without a current binding the `run` key is absent, not undefined.
    return { enabled: true, environment, pairing: JSON.stringify(pairingOf(record)), ...(run && { run }) }
  }

  private async join(handOverCode: unknown): Promise<EnabledQaExperience> {
    const record = await this.load()
    // The ticket is checked before the exchange, so a malformed code costs no request. The access
    // token is split off here to keep it out of the stored binding.
    const { access_token, ...binding } = await this.service.exchange(ticketIn(handOverCode), pairingOf(record))
    // The run's environment is known only from the answer. The check comes before the save and the
    // sign-in, so a mismatch leaves no binding and no session.
    if (binding.run.environment_id !== this.dependencies.qa.environment) {
      throw new DesktopError('QA_ENVIRONMENT_MISMATCH', '交接环境不匹配。')
    }
    // Stored first: no session may exist whose revocation nobody asks for.
    await this.save(withJoined(record, binding))
    // If this fails, the binding stays stored and refreshes go on following it.
    await this.dependencies.join(access_token)
    return this.state()
  }

  private async inbox(): Promise<EnabledQaExperience> {
    const record = await this.load()
    const known = currentBinding(record)
    if (!known) return this.state()
    // The run is read again and saved before the inbox is asked for, so the state returned below
    // shows it as it is now, and a failing inbox doesn't lose it.
    const binding = { ...known, run: await this.service.readRun(known) }
    await this.save(withChanged(record, binding))
    const items = await this.service.readInbox(binding)
    return { ...(await this.state()), codes: unexpiredCodes(items, this.dependencies.clock.now()) }
  }

  private async refresh(): Promise<EnabledQaExperience> {
    for (const binding of (await this.load()).bindings) {
      // The binding stays as it was, and the next refresh tries again.
      await this.followRevocation(binding).catch(() => {})
    }
    return this.state()
  }

  private async followRevocation(binding: QaBinding): Promise<void> {
    const revocation = await this.service.readRevocation(binding)
    const { revoked, generation, destroyed, cleanup_job_id, account_ids } = revocation
    // A revocation is carried out once for each generation. With 2 stored, a revoked answer with
    // generation 2 is passed over, while one with 3 makes the desktop leave again.
    if (revoked && binding.stopGeneration !== generation) await this.leave(binding, revocation)
    // Reached only if leaving wasn't needed or has worked, so no device receipt follows a failed
    // sign-out.
    if (destroyed && cleanup_job_id) await this.service.sendDeviceReceipt(binding, cleanup_job_id, account_ids)
  }

  private async leave(binding: QaBinding, { frozen, generation }: QaRevocation): Promise<void> {
    try {
      await this.dependencies.revoke(binding)
    } catch (error) {
      // The service learns that the stop was tried but not achieved. The error still goes up,
      // which skips the save below and so keeps the revocation open for the next refresh.
      if (frozen) await this.service.sendExecutionReceipt(binding, generation, 'unconfirmed')
      throw error
    }
    if (frozen) await this.service.sendExecutionReceipt(binding, generation, 'stopped')
    // Saved last: if the receipt fails, the stop generation isn't recorded and the next refresh
    // repeats both steps, so `revoke` must bear being called again. The record is loaded anew
    // because an earlier binding in the same refresh may have changed it.
    await this.save(withChanged(await this.load(), { ...binding, revoked: true, stopGeneration: generation }))
  }

  private async load(): Promise<QaExperienceRecord> {
    this.record ??= await this.dependencies.file.read()
    // With nothing stored, a new record is written at once, so that the pairing shown now is still
    // the same after a restart.
    return this.record ?? this.save(newQaRecord(this.dependencies.platform))
  }

  private async save(record: QaExperienceRecord): Promise<QaExperienceRecord> {
    // The file comes first. If writing fails, the record in memory stays as it was and doesn't run
    // ahead of the disk.
    await this.dependencies.file.write(record)
    this.record = record
    return record
  }
}

function ticketIn(handOverCode: unknown): string {
  const parsed = typeof handOverCode === 'string' ? parseJson(handOverCode) : undefined
  // Text that is no JSON and the JSON value null end here. Any other value, even a bare 7, goes on
  // and fails below for want of a ticket.
  if (parsed === undefined || parsed === null) throw invalidInput('请粘贴后台生成的交接码。')
  const { ticket } = fieldsOf(parsed)
  if (!isTextBetween(ticket, 32, 128)) throw invalidInput('交接码无效。')
  return ticket
}
