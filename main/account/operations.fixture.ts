/*
 * Tabulates calls on a test account so that one test can run through them all. Each entry couples
 * a call with the beginning of the request line it must cause and with an answer to script for it.
 * The names are derived from the table, so a new entry joins every loop over `operationNames`
 * without further work.
 */
import { hex32, type TestAccount } from './account.fixture.ts'
import type { ChunkConsumer } from './http/service-answer.ts'
import { planMigrationRequest } from './requests/plan-migration-request.ts'
import { remoteControlRequest } from './requests/remote-control-request.ts'

export interface Operation {
  /** How its request begins. */
  sends: string
  /** What a good service answers. */
  answer: object
  /**
   * `consume` is handed to every entry, but only the three transfers that stream their answer take
   * it; the others leave the parameters out.
   */
  run(made: TestAccount, consume: ChunkConsumer): Promise<unknown>
}

/**
 * The controller isn't kept, so nothing can abort this signal and no operation ends early through
 * it.
 */
const { signal } = new AbortController()
/**
 * The query in `clientAnnouncements` spells these values out, so a change here has to be made
 * there too.
 */
const client = { platform: 'linux', architecture: 'x64', channel: 'beta', version: '0.1.0' }
const receipt = { eventId: 'e', revision: 1, eventType: 'read', clientVersion: '0.1.0', ...client }
const events = [{ event_name: 'app.start' }]
const items = { items: [{ id: 1, name: '样本' }] }
/**
 * `%3A` is an encoded colon. `sandboxRawRequest` is given this path ready made, while
 * `sandboxDownload` has to arrive at it from the bare id `result:1`.
 */
const artifact = '/sandbox/jobs/job-1/artifacts/result%3A1/content'

/** Every request that is made in an account's name, for the tests that must hold for all of them. */
export const operations = {
  businessRequest: {
    sends: 'GET /api/v1/drive/usage',
    answer: items,
    // The caller's path begins at `/v1`, and the request adds `/api` before it.
    run: made => made.businessRequests.businessRequest({ method: 'GET', path: '/v1/drive/usage' }),
  },
  rename: {
    sends: 'POST /api/auth/update-profile',
    answer: { nickname: '安娜' },
    // The same method as above, this time for a write with a body and for a path outside `/v1`.
    run: made =>
      made.businessRequests.businessRequest({
        method: 'POST',
        path: '/auth/update-profile',
        body: { nickname: '安娜' },
      }),
  },
  sharingRequest: {
    sends: 'GET /api/v1/collaboration/snapshots/',
    answer: items,
    // `sends` stops before the snapshot's id, which is enough for a comparison of beginnings.
    run: made =>
      made.businessRequests.sharingRequest({ method: 'GET', path: `/v1/collaboration/snapshots/snapshot_${hex32}` }),
  },
  answerFeedbackRequest: {
    sends: 'PUT /api/v1/answer-feedback/reaction',
    answer: items,
    run: made =>
      made.businessRequests.answerFeedbackRequest({ method: 'PUT', path: '/v1/answer-feedback/reaction', body: {} }),
  },
  gatewayModels: {
    sends: 'GET /api/model/v1/models',
    answer: { default_model: 'a', vrd_models: [{ id: 'a', max_input_tokens: 9, reasoning_efforts: ['low'] }] },
    // This call and `gatewayModel` ask the same address but get differently shaped answers: here a
    // default with `vrd_models`, there `data` with `capabilities`. Scripting one answer for both
    // would leave one of them without its fields.
    run: made => made.modelDirectory.gatewayModels(),
  },
  gatewayModel: {
    sends: 'GET /api/model/v1/models',
    answer: { data: [{ id: 'a', input_modalities: ['text'] }], capabilities: { web_search: { version: 1 } } },
    // The id asked for must be the one listed in `data`.
    run: made => made.modelDirectory.gatewayModel('a'),
  },
  sendTelemetry: {
    sends: 'POST /api/v1/telemetry/events',
    answer: {},
    // The key is read when the operation runs, so it belongs to the account signed in at that
    // moment, not to the one at load time.
    run: made => made.reportRequests.sendTelemetry(events, made.account.accountKey()),
  },
  sendActivityEvents: {
    sends: 'POST /api/v1/telemetry/activity-events',
    answer: { accepted: ['e'] },
    run: made => made.reportRequests.sendActivityEvents(events, made.account.accountKey()),
  },
  observationCapabilities: {
    sends: 'GET /api/v1/observability/config',
    answer: { enabled: true, schema_version: 2, schema_revision: 2, supported_events: ['app.start', 7] },
    // The answer's list mixes a name with the number 7, so its reader meets an entry that isn't
    // text.
    run: made => made.reportRequests.observationCapabilities(made.account.accountKey()),
  },
  sendObservations: {
    sends: 'POST /api/v1/observability/batches',
    answer: { accepted: ['e'], duplicates: [], rejected: [] },
    run: made => made.reportRequests.sendObservations(events, made.account.accountKey()),
  },
  remoteControlRequest: {
    sends: 'POST /api/mobile-control/v1/hosts/register',
    answer: { host_id: 'h' },
    // This one and `planMigrationRequest` are plain functions that take the account itself, where
    // the other entries call a method of one of the account's request objects.
    run: made => remoteControlRequest(made.account, '/hosts/register', {}),
  },
  planMigrationRequest: {
    sends: 'POST /api/plans/v1/migrations',
    answer: { result: { state: 'imported' } },
    run: made => planMigrationRequest(made.account, { id: null, body: {}, credential: hex32 + hex32 }),
  },
  clientAnnouncements: {
    sends: 'GET /api/v1/client/announcements?platform=linux&architecture=x64&channel=beta&version=0.1.0&locale=zh-CN',
    answer: items,
    run: made => made.noticeRequests.clientAnnouncements({ ...client, locale: 'zh-CN' }),
  },
  clientAnnouncementEvent: {
    sends: 'POST /api/v1/client/announcements/a%2F1/events',
    answer: { stored: true },
    // The slash in `a/1` must be sent as `%2F`. Left bare, it would split the id into two path
    // segments and address something else.
    run: made => made.noticeRequests.clientAnnouncementEvent({ ...receipt, announcementId: 'a/1' }),
  },
  watchAnnouncementChanges: {
    sends: 'GET /api/v1/client/announcement-changes?since=&wait_seconds=25',
    answer: { schema_version: 'vrd.announcement-changes/v1', revision: hex32 + hex32 },
    // The 25 seconds in `sends` are no argument here; the request method supplies them.
    run: made => made.noticeRequests.watchAnnouncementChanges('', signal),
  },
  watchAvatarChanges: {
    sends: 'POST /api/v1/collaboration/avatar-changes',
    answer: items,
    run: made => made.noticeRequests.watchAvatarChanges([], 20, signal),
  },
  collaborationRequest: {
    sends: 'GET /api/v1/collaboration/research-groups?page=2',
    answer: items,
    // This path is relative to `/v1/collaboration`, and its query must survive the joining. The
    // file transfer below takes its path from `/v1` on.
    run: made => made.collaborationRequests.collaborationRequest('/research-groups?page=2'),
  },
  collaborationFileTransfer: {
    sends: 'GET /api/v1/collaboration/direct-file-grants/g/download',
    answer: items,
    run: (made, consume) =>
      made.collaborationRequests.collaborationFileTransfer('/v1/collaboration/direct-file-grants/g/download', {
        revision: made.account.generation,
        signal,
        consume,
      }),
  },
  libraryRequest: {
    sends: 'GET /api/v1/assets/folders?scope=library',
    answer: items,
    run: made => made.libraryRequests.libraryRequest('/folders?scope=library'),
  },
  libraryContent: {
    sends: 'GET /api/v1/assets/7/content',
    answer: items,
    // Three entries send this same line: this one, `assetTransferRequest` and
    // `sandboxAssetFingerprint`. A test can't tell them apart by `sends` and has to go by the
    // entry's name.
    run: made => made.libraryRequests.libraryContent(7),
  },
  assetTransferRequest: {
    sends: 'GET /api/v1/assets/7/content',
    answer: items,
    run: (made, consume) => made.libraryRequests.assetTransferRequest('/v1/assets/7/content', { signal, consume }),
  },
  sandboxRequest: {
    sends: 'POST /api/v1/sandbox/jobs',
    answer: items,
    run: made => made.sandboxRequests.sandboxRequest('/sandbox/jobs', 'POST'),
  },
  sandboxRawRequest: {
    sends: `GET /api/v1${artifact}`,
    answer: items,
    run: made => made.sandboxRequests.sandboxRawRequest(artifact),
  },
  sandboxAssetFingerprint: {
    sends: 'GET /api/v1/assets/7/content',
    answer: items,
    run: made => made.sandboxRequests.sandboxAssetFingerprint(7),
  },
  sandboxUpload: {
    sends: 'POST /api/v1/assets/upload?scope=library',
    answer: { id: 7 },
    // The caller names only the file and its bytes; `scope=library` is added on the way.
    run: made => made.sandboxRequests.sandboxUpload('a.fasta', new Uint8Array(3)),
  },
  sandboxDownload: {
    sends: `GET /api/v1${artifact}`,
    answer: items,
    // The ids go in unencoded, so this also covers the building of the path: `result:1` must come
    // out as `result%3A1`.
    run: (made, consume) => made.sandboxRequests.sandboxDownload('job-1', 'result:1', consume, () => {}),
  },
} satisfies Record<string, Operation>

export type OperationName = keyof typeof operations

/**
 * `Object.keys` is typed as plain strings. The cast holds because the table is a literal with
 * exactly these keys.
 */
export const operationNames = Object.keys(operations) as OperationName[]
