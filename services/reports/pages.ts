/*
 * Shows stored reports to developers, as a page with the latest 200 in full and as a section with
 * the latest 10 in short. Both build their first three cells the same way, and differ in the last
 * one.
 */
import { type Html, html, section, table } from '../developers/html.ts'
import { pageReply } from '../developers/page-frame.ts'
import { type Route, route } from '../http/route.ts'
import type { Reports, StoredReport } from './reports.ts'

const path = '/developers/reports'
const note = 'What the application has reported about itself, newest first.'
const heads = ['Time', 'Kind', 'Account', 'Event']

export function reportPageRoute({ reports }: { reports: Reports }): Route {
  return route(`GET ${path}`, {}, () => {
    const rows = reports.latest(200).map(report => [...cellsOf(report), html`<code>${report.event}</code>`])
    return pageReply('Reports', section('As they arrived', note, table(heads, rows)))
  })
}

export function reportSection({ reports }: { reports: Reports }): Html {
  const rows = reports.latest(10).map(report => [...cellsOf(report), summaryOf(report)])
  return section('Reports', note, [table(heads, rows), html`<p><a href="${path}">Read them whole</a></p>`])
}

function cellsOf({ received_at, kind, account_id }: StoredReport) {
  // Shows the time of day without the date. A report without an account reads `none`.
  return [new Date(received_at).toLocaleTimeString('en-GB'), kind, account_id || 'none']
}

function summaryOf({ event }: StoredReport): string {
  // The stored event is JSON text, and the kinds name themselves differently: observations by
  // `event_name`, telemetry by `name`, activity by `action`.
  const { event_name, name, action, attributes, error_code, report_id } = JSON.parse(event)
  // Absent parts are dropped before joining, so an `auth.result` with the error code `E_1` and
  // nothing else reads `auth.result E_1`, without gaps.
  return [event_name ?? name ?? action, attributes?.name, error_code, report_id].filter(Boolean).join(' ')
}
