import type { BusinessRequest } from '../../common/account/index.ts'
import type { AccountServices } from '../../main/account/index.ts'
import type { EffectName } from '../../services/effects.ts'
import { anObservation } from '../../services/reports/events.fixture.ts'

/** The main process as far as an operation needs it. A subsystem that adds a row adds its services here. */
export interface Desktop extends AccountServices {
  /** The same in every attempt: what the user asked for, such as a draft's or an event's id. */
  id: string
}

export interface Operation {
  /** The request that has the effect. */
  request: string
  effect: EffectName
  /** Does the operation, or finishes it after a restart. It fails unless the service has confirmed it. */
  perform(desktop: Desktop): Promise<unknown>
}

const happened = { app_version: '0.1.0', occurred_at: '2030-01-01T00:00:00.000Z' }

async function postWithKey({ businessRequests, id }: Desktop, request: Omit<BusinessRequest, 'method'>): Promise<void> {
  const { status } = await businessRequests.businessRequest({ ...request, method: 'POST', key: id })
  if (status !== 200) throw new Error(`The service answered ${status}`)
}

/** Everything that must happen once, however often it is interrupted and tried again. */
export const operations: Record<string, Operation> = {
  'a write with an idempotency key': {
    request: 'POST /api/auth/update-profile',
    effect: 'nickname.changed',
    perform: desktop => postWithKey(desktop, { path: '/auth/update-profile', body: { nickname: '安娜' } }),
  },
  'an upload with an idempotency key': {
    request: 'POST /api/auth/upload-avatar',
    effect: 'avatar.changed',
    perform(desktop) {
      const file = { name: 'file', filename: 'me.gif', type: 'image/gif', bytes: Buffer.from('GIF89a') }
      return postWithKey(desktop, { path: '/auth/upload-avatar', form: [file] })
    },
  },
  'a telemetry event': {
    request: 'POST /api/v1/telemetry/events',
    effect: 'telemetry.stored',
    perform({ reportRequests, account, id }) {
      const event = { ...happened, event_id: id, name: 'heartbeat', session_id: id, platform: 'linux' }
      return reportRequests.sendTelemetry([event], account.accountKey())
    },
  },
  'an activity': {
    request: 'POST /api/v1/telemetry/activity-events',
    effect: 'activity.stored',
    perform({ reportRequests, account, id }) {
      const source = { contract: 'retention-v1', initiator: 'user', entrypoint: 'desktop', runtime_platform: 'linux' }
      const event = { ...happened, ...source, event_id: id, operation_id: id, action: 'project_created' }
      return reportRequests.sendActivityEvents([event], account.accountKey())
    },
  },
  'an observation': {
    request: 'POST /api/v1/observability/batches',
    effect: 'observation.stored',
    perform: ({ reportRequests, account, id }) =>
      reportRequests.sendObservations([anObservation({ event_id: id })], account.accountKey()),
  },
  'the receipt of an announcement': {
    request: 'POST /api/v1/client/announcements/1/events',
    effect: 'announcement-receipt.stored',
    perform: ({ noticeRequests, id }) =>
      noticeRequests.clientAnnouncementEvent({
        announcementId: '1',
        eventId: `vrd-${id.replaceAll('-', '')}`,
        revision: 1,
        eventType: 'seen',
        clientVersion: '0.1.0',
        platform: 'linux',
        architecture: 'x64',
      }),
  },
}
