/*
 * Puts together the body of the developers' page: an introduction, the recent text messages, the
 * sections of the route families and the latest refusals. It only reads the facts it is given, and
 * `pageReply` adds the frame around it.
 */
import { type Html, html, section, table } from './html.ts'
import type { RecentActivity } from './recent-activity.ts'

export interface PageFacts {
  trialPhone: string
  /** What answers the agent's requests. */
  model: string
  /**
   * Read at each rendering. Its lists are replaced at every new entry, so a list that was kept
   * from earlier goes stale.
   */
  activity: RecentActivity
  /** What the route families show, and let one do in the staff's place. */
  sections(): Html[]
}

/**
 * `sections` is taken off the object and called on its own, so it must not depend on `this`.
 */
export function developersPage({ trialPhone, model, activity, sections }: PageFacts): Html {
  return html`
    <p>The trial account is ${trialPhone}; its password is in the console. Tasks go to ${model}.</p>
    ${textMessageSection(activity)}${sections()}${refusalSection(activity)}`
}

function textMessageSection({ textMessages }: RecentActivity): Html {
  const note =
    'Nothing is sent to a phone. Codes for registration and password recovery appear here and last five minutes.'
  const rows = textMessages.map(({ sentAt, phone, purpose, code }) => [
    time(sentAt),
    phone,
    purpose,
    html`<samp>${code}</samp>`,
  ])
  return section('Text messages', note, table(['Time', 'To', 'For', 'Code'], rows))
}

/**
 * Address and message are passed as plain strings and are escaped on their way into the cells.
 */
function refusalSection({ refusals }: RecentActivity): Html {
  const note = 'The latest requests that were answered with an error, and why.'
  const rows = refusals.map(({ at, address, status, code, message }) => [
    time(at),
    html`<code>${address}</code>`,
    `${status} ${code}`,
    message,
  ])
  return section('Refused requests', note, table(['Time', 'Request', 'Answer', 'Reason'], rows))
}

/**
 * In the time zone of the server's process and without the date, such as 14:05:09.
 */
function time(ms: number): string {
  return new Date(ms).toLocaleTimeString('en-GB')
}
