/*
 * Lists the operations that must have their effect once, each with the request that causes it, the
 * effect to count and the code that performs it. `prepare` runs once for an attempt, against the
 * service's back office, while `perform` may run again in another process with the same `id` and
 * the same prepared values. A `perform` therefore builds its key, event id or folder name from
 * `id`, and only the invoice relies on its prepared order number instead. The rows for plans come
 * from their own table and follow the same contract.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BusinessRequest } from '../../common/account/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import type { AccountServices } from '../../main/account/index.ts'
import { ensureColleague } from '../../services/account/sample-colleague.ts'
import type { BackOffice } from '../../services/back-office.ts'
import type { EffectName } from '../../services/effects.ts'
import { plans } from '../../services/membership/plans.ts'
import { anObservation } from '../../services/reports/events.fixture.ts'
import { dayMs } from '../../services/store/durations.ts'
import { openRunner } from '../drive-kills/bare-runner.ts'
import { planOperations } from './plan-operations.ts'

/** The main process as far as an operation needs it. A subsystem that adds a row adds its services here. */
export interface Desktop extends AccountServices {
  /** The same in every attempt: what the user asked for, such as a draft's or an event's id. */
  id: string
  /** What the operation's `prepare` has returned. */
  prepared?: Record<string, string | number>
  origin: string
  /**
   * This folder outlives a killed process: the stored credentials and the files of an upload lie
   * in it.
   */
  userData: string
}

/**
 * One row of the table. A second `perform` with the same `id` has to end well without a second
 * effect, so a new row must send something by which the service can recognise the repeat.
 */
export interface Operation {
  /** The request that has the effect. */
  request: string | RegExp
  /**
   * Effects are counted under this name, so it must belong to this operation's request and not to
   * the sign-in or the preparation.
   */
  effect: EffectName
  /** For an operation that isn't sent again: the request that finds out what became of it. */
  lookup?: RegExp
  /** Sets up at the service what each operation needs anew, and returns what the user has been shown of it. */
  prepare?(office: BackOffice, accountId: number): Desktop['prepared']
  /** Does the operation, or finishes it after a restart. It fails unless the service has confirmed it. */
  perform(desktop: Desktop): Promise<unknown>
}

/**
 * Fixed values, the time included, so that a repeated event equals the first one.
 */
const happened = { app_version: '0.1.0', occurred_at: '2030-01-01T00:00:00.000Z' }

/**
 * Uses `id` as the key, so that a repeat after a lost answer carries the key of the request that
 * may already have arrived.
 */
function postWithKey(desktop: Desktop, request: Omit<BusinessRequest, 'method'>): Promise<void> {
  return post(desktop, { ...request, key: desktop.id })
}

/**
 * Turns every status outside `confirming` into an error, because an attempt may only end well once
 * the service has confirmed it. Without the check, a refused request would pass for a finished
 * one.
 */
async function post({ businessRequests }: Desktop, request: Omit<BusinessRequest, 'method'>, confirming = [200]) {
  const { status } = await businessRequests.businessRequest({ ...request, method: 'POST' })
  if (!confirming.includes(status)) throw new Error(`The service answered ${status}`)
}

/** A folder with one file, named after the operation. */
async function uploadFolder(desktop: Desktop): Promise<void> {
  const folder = join(desktop.userData, desktop.id)
  // `mkdir` with `recursive` returns a path only if it had to create something. A repeat finds the
  // folder and leaves the file alone, with its content and modification time as the first attempt
  // wrote them.
  if (await mkdir(folder, { recursive: true })) await writeFile(join(folder, 'table.csv'), 'a,b')
  const { advance, close } = openRunner(desktop, desktop)
  // The runner is closed whether the task advances or fails.
  const task = await advance(folder).finally(close)
  // A missing task fails here too, as its phase is then undefined.
  if (task?.phase !== 'completed') throw new Error(`The task is ${task?.phase}`)
}

/** Everything that must happen once, however often it is interrupted and tried again. */
export const operations: Record<string, Operation> = {
  ...planOperations,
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
  'an order': {
    request: 'POST /api/v1/subscriptions/payments/orders',
    effect: 'order.created',
    // No key is passed here; `operation_id` in the body is what stays the same in a repeat.
    perform: desktop =>
      post(desktop, {
        path: '/v1/subscriptions/payments/orders',
        body: { plan_version_id: plans.ultra.id, operation_id: desktop.id },
      }),
  },
  'the use of a refresh card': {
    request: /^POST .*\/cards\/.*\/redeem$/,
    effect: 'card.redeemed',
    // The card has to exist before it can be previewed, and the revision in that preview is the
    // one `perform` sends back.
    prepare({ quotas, refreshCards }, accountId) {
      quotas.charge(accountId, 1)
      const cardId = refreshCards.add(accountId, '5h', Date.now() + dayMs)
      return { cardId, revision: refreshCards.preview(accountId, cardId).revision }
    },
    // A repeat sends the revision from `prepare` again and doesn't ask for a newer one, so both
    // requests are equal.
    perform(desktop) {
      const { cardId, revision } = desktop.prepared ?? {}
      return post(desktop, { path: `/v1/benefits/cards/${cardId}/redeem`, body: { revision, request_id: desktop.id } })
    },
  },
  'a request for an invoice': {
    request: /^POST .*\/invoice$/,
    effect: 'invoice.requested',
    // Each attempt gets a paid order of its own, so an invoice from an earlier attempt can't stand
    // in its way.
    prepare: ({ orders }, accountId) => ({ orderNo: orders.addPaid(accountId, 'pro', Date.now()).orderNo }),
    // If the first answer is lost, the second submission gets 409 and must still count as done.
    // With 200 alone, the repeat would throw although the invoice has been requested.
    perform(desktop) {
      const title = { title_type: 'personal', title: '安娜', taxpayer_id: null, invoice_type: 'vat_normal' }
      const body = { ...title, email: 'anna@example.org', phone: null, remark: null }
      // Every submission has a new key, so a repeat is told that the order has its invoice.
      return post(
        desktop,
        { path: `/v1/payments/orders/${desktop.prepared?.orderNo}/invoice`, body, key: newId() },
        [200, 409],
      )
    },
  },
  'a redemption of points': {
    request: 'POST /api/v1/activity-points/redemptions',
    effect: 'points.redeemed',
    // 300 points against a price of 100, with 3 items left, would allow a second redemption. A
    // duplicate would thus show up as a second effect and not be turned down for want of points or
    // stock.
    prepare({ points, shop }, accountId) {
      points.book(accountId, 300, '测试')
      const reward = { type: 'membership', plan: 'pro', months: 1 } as const
      const item_id = shop.addItem({ catalog: 'points', name: '会员', reward, price: 100, remaining: 3 })
      return { item_id, preview_token: shop.preview(accountId, 'points', item_id).preview_token }
    },
    // The prepared values go into the body under their own names, so `prepare` must return them as
    // the service expects them: `item_id` and `preview_token`.
    perform: desktop =>
      post(desktop, {
        path: '/v1/activity-points/redemptions',
        body: { ...desktop.prepared, operation_id: desktop.id },
      }),
  },
  'the claim of an activity code': {
    request: 'POST /api/v1/activity-rewards/claims',
    effect: 'activity-code.claimed',
    // Three uses remain, so a code that is used up can't hide a second claim. The name is new each
    // time because the kill test prepares many codes at one service.
    prepare({ activityCodes }, accountId) {
      const code = activityCodes.add({ name: newId(), reward: { type: 'points', points: 10 }, remaining: 3 })
      return { preview_token: activityCodes.preview(accountId, code).preview_token ?? '' }
    },
    perform: desktop =>
      post(desktop, { path: '/v1/activity-rewards/claims', body: { ...desktop.prepared, operation_id: desktop.id } }),
  },
  'a folder of an upload': {
    request: 'POST /api/v1/drive/folders',
    effect: 'drive-folder.created',
    lookup: /transfers\/operations/,
    perform: uploadFolder,
  },
  'the completion of an upload': {
    request: /^POST .*\/complete$/,
    effect: 'drive-upload.completed',
    lookup: /transfers\/operations/,
    perform: uploadFolder,
  },
  'a right on a drive folder': {
    request: /^POST .*\/acl$/,
    effect: 'drive-right.changed',
    // Folder and colleague are made before the first run, so that a repeat changes the same right
    // on the same node. The random name keeps the folders of successive attempts apart.
    prepare: (office, accountId) => ({
      nodeId: office.drive.folders.create(accountId, { name: newId() }).id,
      userId: ensureColleague({ ...office, trialPassword: newId() }).id,
    }),
    perform(desktop) {
      const { nodeId, userId } = desktop.prepared ?? {}
      const body = { user_id: userId, permission: 'read', expected_revision: 1 }
      return postWithKey(desktop, { path: `/v1/drive/nodes/${nodeId}/acl`, body })
    },
  },
  'a telemetry event': {
    request: 'POST /api/v1/telemetry/events',
    effect: 'telemetry.stored',
    // The event id is the attempt's `id`, so a repeat sends the same event again and not a second
    // heartbeat.
    perform({ reportRequests, account, id }) {
      const event = { ...happened, event_id: id, name: 'heartbeat', session_id: id, platform: 'linux' }
      return reportRequests.sendTelemetry([event], account.accountKey())
    },
  },
  'an activity': {
    request: 'POST /api/v1/telemetry/activity-events',
    effect: 'activity.stored',
    // `id` serves as both event id and operation id, and the remaining fields are constant, so
    // nothing differs in a repeat.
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
    // The event id is derived and not drawn anew: an `id` of `ab-12` gives `vrd-ab12` in every
    // run.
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
