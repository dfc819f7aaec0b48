import { escaped } from '../http/html.ts'
import type { RecentActivity } from './recent-activity.ts'

export interface PageFacts {
  trialPhone: string
  /** What answers the agent's requests. */
  model: string
  activity: RecentActivity
}

const refreshSeconds = 5

const style = `
  body { margin: 0; background: #eff3f2; color: #18262a; font: 14px/1.5 system-ui, sans-serif }
  main { max-width: 880px; margin: 48px auto; padding: 0 24px }
  h1 { margin: 0; font-size: 22px }
  h2 { margin: 0 0 8px; font-size: 15px }
  p { margin: 4px 0; color: #536367 }
  section { margin-top: 20px; padding: 16px 20px; border: 1px solid #dbe3e2; border-radius: 10px; background: #fff }
  table { width: 100%; margin-top: 8px; border-collapse: collapse; font-variant-numeric: tabular-nums }
  th { color: #536367; font-weight: 500; text-align: left }
  th, td { padding: 6px 16px 6px 0; vertical-align: baseline }
  td { border-top: 1px solid #dbe3e2 }
  .codes td:last-child { color: #0b646c; font: 600 18px ui-monospace, monospace; user-select: all }
  .refusals td:nth-child(2) { width: 32%; font: 13px ui-monospace, monospace; overflow-wrap: anywhere }`

export function developersPage({ trialPhone, model, activity }: PageFacts): string {
  const codes = activity.textMessages.map(({ sentAt, phone, purpose, code }) => [time(sentAt), phone, purpose, code])
  const refusals = activity.refusals.map(({ at, address, status, code, message }) => [
    time(at),
    address,
    `${status} ${code}`,
    message,
  ])
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta http-equiv="refresh" content="${refreshSeconds}">
<link rel="icon" href="data:,">
<title>Virelo local services</title>
<style>${style}</style>
<main>
  <h1>Virelo local services</h1>
  <p>The trial account is ${escaped(trialPhone)}; its password is in the console. Tasks go to ${escaped(model)}.</p>
  <section class="codes">
    <h2>Text messages</h2>
    <p>Nothing is sent to a phone. Codes for registration and password recovery appear here and last five minutes.</p>
    ${table(['Time', 'To', 'For', 'Code'], codes)}
  </section>
  <section class="refusals">
    <h2>Refused requests</h2>
    <p>The latest requests that were answered with an error, and why.</p>
    ${table(['Time', 'Request', 'Answer', 'Reason'], refusals)}
  </section>
</main>`
}

function table(heads: string[], rows: string[][]): string {
  if (rows.length === 0) return '<p><em>None yet.</em></p>'
  const row = (tag: string, cells: string[]) =>
    `<tr>${cells.map(cell => `<${tag}>${escaped(cell)}</${tag}>`).join('')}</tr>`
  return `<table>${row('th', heads)}${rows.map(cells => row('td', cells)).join('')}</table>`
}

function time(ms: number): string {
  return new Date(ms).toLocaleTimeString('en-GB')
}
