/*
 * Fetches notices from the service and turns its failures into errors with a text for the user.
 * The release policy goes straight over the connection, while the other requests pass through
 * `send`, which takes a fence, requires a session and then sends. `ask` sits on top of `send` for
 * the short requests and maps their failures; the two watches read their answers themselves and
 * add the caller's signal. Accepted bodies are parsed by `readNoticeJson`, each under its own size
 * limit.
 */
import * as v from 'valibot'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { isUnsupportedStatus, type ServiceAnswer } from '../http/service-answer.ts'
import type { AnswerReader, ServiceCall, ServiceConnection } from '../http/service-connection.ts'
import type { AccountClient } from '../session/account-client.ts'
import { authFailure } from '../session/auth-errors.ts'
import { sessionTexts } from '../session/session-texts.ts'
import { readNoticeJson } from './notice-json.ts'

interface ClientDescription {
  platform: string
  architecture: string
  channel: string
  version: string
}

interface AnnouncementEvent {
  announcementId: string
  eventId: string
  revision: string | number
  eventType: string
  clientVersion: string
  platform: string
  architecture: string
  metadata?: object
}

const shortTimeoutMs = 10_000
const announcementHoldSeconds = 25
/**
 * The service is asked to hold the poll for 25 seconds, so this leaves it ten more to answer
 * before the request is given up.
 */
const announcementWatchTimeoutMs = 35_000
const avatarWatchTimeoutMs = 30_000

const announcementChanges = v.object({
  schema_version: v.literal('vrd.announcement-changes/v1'),
  revision: v.pipe(v.string(), v.regex(/^[a-f0-9]{64}$/)),
})

/** The release policy, announcements and the two long polls. A 401 here is reported, and never signs the user out. */
export class NoticeRequests {
  constructor(
    private readonly account: AccountClient,
    private readonly connection: ServiceConnection,
  ) {}

  /** Needs no session: a version that is too old to sign in must still learn that. */
  async clientReleasePolicy(client: ClientDescription & { appId: string; installationId: string }): Promise<unknown> {
    // The renamed variables become the names of the query parameters through the shorthand below.
    const { appId: app_id, channel, platform, architecture, version, installationId: installation_id } = client
    const query = new URLSearchParams({ app_id, channel, platform, architecture, version, installation_id })
    const unavailable = '版本策略暂时无法获取。'
    const read = (answer: ServiceAnswer) => {
      if (answer.ok) return readNoticeJson(answer)
      throw noticeUnavailable(answer.status === 429 ? '版本策略请求过于频繁，请稍后重试。' : unavailable)
    }
    try {
      return await this.connection.exchange(
        `/api/v1/client/release-policy?${query}`,
        { timeoutMs: shortTimeoutMs },
        read,
      )
    } catch (error) {
      // An error with a notice code keeps its own text, such as that for too many requests. Other
      // errors, a failed connection among them, get the general text, unlike in `ask`, which lets
      // any `DesktopError` through.
      throw error instanceof DesktopError && error.code.startsWith('NOTICE_') ? error : noticeUnavailable(unavailable)
    }
  }

  clientAnnouncements(client: ClientDescription & { locale: string }): Promise<unknown> {
    const { platform, architecture, channel, version, locale } = client
    const query = new URLSearchParams({ platform, architecture, channel, version, locale })
    return this.ask(`/api/v1/client/announcements?${query}`, '公告暂时无法获取。')
  }

  /**
   * The pattern below also refuses an empty id, while three dots pass, as they have no special
   * meaning in a path. Because the method is async, a refused id is a rejection and not a
   * synchronous throw.
   */
  async clientAnnouncementEvent(event: AnnouncementEvent): Promise<unknown> {
    // Encoding leaves dots alone, and a segment of dots would lead the token to another route.
    if (/^\.{0,2}$/.test(event.announcementId)) throw invalidInput('无效的公告。')
    const path = `/api/v1/client/announcements/${encodeURIComponent(event.announcementId)}/events`
    const json = {
      event_id: event.eventId,
      revision: event.revision,
      event_type: event.eventType,
      client_version: event.clientVersion,
      platform: event.platform,
      architecture: event.architecture,
      metadata: event.metadata ?? {},
    }
    return this.ask(path, '公告回执暂时无法提交。', json, 512 * KiB)
  }

  /** Null when the service has no such feed. */
  watchAnnouncementChanges(since: string, signal: AbortSignal): Promise<{ revision: string } | null> {
    const query = new URLSearchParams({ since, wait_seconds: String(announcementHoldSeconds) })
    const call = { timeoutMs: announcementWatchTimeoutMs, signals: [signal] }
    return this.send(
      sessionTexts.changedTryAgain,
      `/api/v1/client/announcement-changes?${query}`,
      call,
      async answer => {
        // This has to come before the test for success, or a service without the feed would look
        // like one that is failing for the moment.
        if (isUnsupportedStatus(answer.status)) return null
        // A 401 ends up here with the other failures, whereas the avatar watch reports it as an
        // invalid session.
        if (!answer.ok) throw noticeUnavailable('公告监听暂时不可用。')
        const changes = await readNoticeJson(answer, 4 * KiB)
        if (!v.is(announcementChanges, changes)) throw new DesktopError('NOTICE_CONTRACT', '公告监听响应无效。')
        return { revision: changes.revision }
      },
    )
  }

  /** Null when the service has no such feed. */
  watchAvatarChanges(
    items: { path: string; known_revision: string | null }[],
    waitSeconds: number,
    signal: AbortSignal,
  ): Promise<unknown> {
    // The caller chooses the hold, but the timeout is fixed at 30 seconds, so a longer hold would
    // end in a timeout instead of an answer.
    const call = { json: { items, wait_seconds: waitSeconds }, timeoutMs: avatarWatchTimeoutMs, signals: [signal] }
    return this.send(sessionTexts.changed, '/api/v1/collaboration/avatar-changes', call, answer => {
      if (isUnsupportedStatus(answer.status)) return null
      if (answer.status === 401) throw authFailure('SESSION_INVALID')
      if (!answer.ok) throw new DesktopError('AVATAR_SYNC_UNAVAILABLE', '头像同步暂时不可用。')
      return readNoticeJson(answer, 64 * KiB)
    })
  }

  private async ask(path: string, unavailable: string, json?: object, limitBytes?: number): Promise<unknown> {
    try {
      return await this.send(sessionTexts.changedTryAgain, path, { json, timeoutMs: shortTimeoutMs }, answer => {
        // Without a limit, undefined is passed on and the reader's default of 4 MiB applies.
        if (answer.ok) return readNoticeJson(answer, limitBytes)
        throw answer.status === 401 ? authFailure('SESSION_INVALID') : noticeUnavailable(unavailable)
      })
    } catch (error) {
      // Errors about the session or the size limit are already fit to show; what remains, such as
      // a broken connection, gets the text of the request.
      throw error instanceof DesktopError ? error : noticeUnavailable(unavailable)
    }
  }

  private async send<T>(changedText: string, path: string, call: ServiceCall, read: AnswerReader<T>): Promise<T> {
    // The fence is taken before the first await, so that it stands for the account at the time of
    // the call and not for one that arrives while the session is being checked.
    const fence = this.account.fence(changedText)
    await this.account.requireSession({ allowCached: true })
    // `signals` follows the spread, so that the account's signal joins those of the caller; in the
    // other order the caller's list would replace it.
    return this.account.send(fence, path, { ...call, signals: [this.account.signal, ...(call.signals ?? [])] }, read)
  }
}

function noticeUnavailable(message: string): DesktopError {
  return new DesktopError('NOTICE_UNAVAILABLE', message)
}
