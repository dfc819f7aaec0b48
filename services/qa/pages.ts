/*
 * Gives staff the forms that open, pair, revoke and destroy test runs, and a table of the runs for
 * the developers' page. Opening, revoking and destroying change the stored run and then redirect
 * to /developers, where the table is built afresh. Pairing answers with a page instead, because
 * the hand-over code is stored only as a hash and can't be shown a second time.
 */
import * as v from 'valibot'
import { formButton, formRoute, seeOther } from '../developers/forms.ts'
import { type Html, html, section, table } from '../developers/html.ts'
import { pageReply } from '../developers/page-frame.ts'
import { type Route, route } from '../http/route.ts'
import { hexId } from '../http/schemas.ts'
import { pairingSchema, type QaBindings } from './qa-bindings.ts'
import type { QaRun, QaRuns } from './qa-runs.ts'

const runsPath = '/developers/qa-runs'
const params = v.object({ id: hexId })
/**
 * The textarea arrives as one string, so it is parsed as JSON before `pairingSchema` checks it.
 * Both objects are strict: an extra form field or an extra key in the JSON is refused.
 */
const pairingForm = v.strictObject({ pairing: v.pipe(v.string(), v.parseJson(), pairingSchema) })

interface QaPageDependencies {
  qaRuns: QaRuns
  qaBindings: QaBindings
}

/** The back office of the QA staff. Pairing has a page of its own, since the developers' page reloads itself. */
export function qaPageRoutes({ qaRuns, qaBindings }: QaPageDependencies): Route[] {
  return [
    formRoute(runsPath, {}, () => {
      qaRuns.open()
      return seeOther('/developers')
    }),
    route(`GET ${runsPath}/:id/pairing`, { params }, () => pageReply('Pair a desktop', pairingPage())),
    formRoute(`${runsPath}/:id/pairing`, { params, form: pairingForm }, call => {
      const code = qaBindings.issueHandOverCode(call.params.id, call.body.pairing)
      const note = 'Paste it into the QA panel of that desktop. It serves once, within ten minutes.'
      return pageReply('Pair a desktop', section('Hand-over code', note, html`<samp>${code}</samp>`))
    }),
    formRoute(`${runsPath}/:id/revoke`, { params }, call => {
      qaBindings.revoke(call.params.id)
      return seeOther('/developers')
    }),
    formRoute(`${runsPath}/:id/destroy`, { params }, call => {
      qaRuns.destroy(call.params.id)
      return seeOther('/developers')
    }),
  ]
}

export function qaSection({ qaRuns }: QaPageDependencies): Html {
  // The state shown is finer than `stage`: an open run reads `prepared` or `registered`, yet has
  // the same three actions in both cases.
  const rows = qaRuns.list().map(run => [run.phone, qaRuns.record(run).state, actionsFor(run)])
  const content = [table(['Phone', 'State', 'Actions'], rows), formButton(runsPath, 'Open a run')]
  return section('QA runs', 'Only the QA build can join one.', content)
}

function actionsFor({ id, stage }: QaRun): Html[] {
  const path = `${runsPath}/${id}`
  if (stage === 'destroyed') return []
  const destroy = formButton(`${path}/destroy`, 'Destroy')
  // A closing or closed run can still be destroyed, but a hand-over code for it would be refused
  // with a 409.
  if (stage !== 'open') return [destroy]
  return [formButton(`${path}/revoke`, 'Revoke'), destroy, html`<a href="${path}/pairing">Pair a desktop</a>`]
}

function pairingPage(): Html {
  // Without an `action` the browser posts back to the page's own address, which is the path of the
  // pairing route.
  const form = html`
    <form method="post" enctype="multipart/form-data">
      <textarea name="pairing" aria-label="Pairing information" required></textarea>
      <button>Make a hand-over code</button>
    </form>`
  return section('Pairing information', 'Copy it from the QA panel of the desktop.', form)
}
