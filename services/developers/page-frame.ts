/*
 * Wraps a page's body in the shared HTML frame and replies with it under a strict content policy.
 * The title and body go through `html`, so a plain title is escaped.
 */
import { content, type ReplyHeaders, type WholeReply } from '../http/reply.ts'
import { type Html, html } from './html.ts'

/**
 * Everything is off but what the frame needs: the inline style element, the `data:` icon and forms
 * that post to the same origin. No script runs, and no other page may frame this one. A page that
 * needs more has to have it added here.
 */
const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; form-action 'self'; frame-ancestors 'none'"

/**
 * Made with `html` so that it enters the frame as markup. As a plain string its quotes and angle
 * brackets would be escaped.
 */
const style = html`<style>
  body { margin: 0; background: #eff3f2; color: #18262a; font: 14px/1.5 system-ui, sans-serif }
  main { max-width: 880px; margin: 48px auto; padding: 0 24px }
  h1 { margin: 0; font-size: 22px }
  h2 { margin: 0 0 8px; font-size: 15px }
  p { margin: 4px 0; color: #536367 }
  a { color: #0b646c }
  section { margin-top: 20px; padding: 16px 20px; border: 1px solid #dbe3e2; border-radius: 10px; background: #fff }
  table { width: 100%; margin-top: 8px; border-collapse: collapse; font-variant-numeric: tabular-nums }
  th { color: #536367; font-weight: 500; text-align: left }
  th, td { padding: 6px 16px 6px 0; vertical-align: baseline }
  td { border-top: 1px solid #dbe3e2 }
  td form { display: inline }
  button { margin: 4px 8px 4px 0; padding: 4px 14px; font: inherit }
  label { display: block; margin-top: 8px }
  label :is(input, select) { display: block; box-sizing: border-box; width: 100%; padding: 4px; font: inherit }
  textarea { display: block; box-sizing: border-box; width: 100%; height: 72px; margin: 8px 0 }
  label + button { margin-top: 16px }
  code, samp { font: 13px ui-monospace, monospace; overflow-wrap: anywhere }
  samp { color: #0b646c; font-size: 16px; font-weight: 600; user-select: all }
</style>`

/** A page for the person who runs the services. */
export function pageReply(title: string, body: Html, headers: ReplyHeaders = {}): WholeReply {
  const { markup } = html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${title}</title>
${style}
<main><h1>${title}</h1>${body}</main>`
  // The caller's headers come last, so they can add one, such as the developers' page's refresh,
  // and one with the policy's name would replace it.
  return content('text/html; charset=utf-8', markup, { 'content-security-policy': policy, ...headers })
}
