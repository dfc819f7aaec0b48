/*
 * Turns the tickets that `latest` returns into one table section, a row for each in the same
 * order. The cells of a row follow the order of `heads`, so a new column needs a change in both.
 */
import { type Html, html, section, table } from '../developers/html.ts'
import type { Tickets } from './tickets.ts'

export function ticketSection({ tickets }: { tickets: Tickets }): Html {
  const rows = tickets
    .latest()
    .map(ticket => [
      html`<samp>${ticket.ticket_no}</samp>`,
      ticket.category,
      ticket.description,
      ticket.attachment_ids.length,
      ticket.snapshot ? ticket.snapshot.answer.slice(0, 120) : html`<em>Not included</em>`,
      html`<code>${ticket.request_id}</code>`,
    ])
  const heads = ['Ticket', 'Category', 'Description', 'Pictures', 'Answer', 'Request id']
  return section('Feedback on answers', 'What users have reported from the bar below an answer.', table(heads, rows))
}
