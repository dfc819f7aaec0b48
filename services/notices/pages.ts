/*
 * Serves the developers' pages on which announcements are published or withdrawn and the release
 * policy is set. A posted form is checked by its schema, handed to `Announcements` or
 * `ReleasePolicy`, and answered with a redirect to the developers' page. `noticeSections` makes
 * the part of that page that shows the present state and links to the forms. The names of the
 * inputs must match the keys of the strict schemas, since an unknown key is refused.
 */
import semver from 'semver'
import * as v from 'valibot'
import { formButton, formRoute, seeOther } from '../developers/forms.ts'
import { type Html, html, section, table } from '../developers/html.ts'
import { pageReply } from '../developers/page-frame.ts'
import { type Route, route } from '../http/route.ts'
import { digitsIn, textUpTo } from '../http/schemas.ts'
import type { Announcements } from './announcements.ts'
import type { ReleasePolicy } from './release-policy.ts'

const announcementsPath = '/developers/announcements'
const policyPath = '/developers/release-policy'
/**
 * Feeds both the choices on the page and the check of what is posted, so the two can't drift
 * apart. `blocking_update` isn't offered here.
 */
const presentations = ['banner', 'inbox_only', 'modal_once'] as const

/**
 * A browser sends a blank input as an empty string, which passes; a field that is absent
 * altogether doesn't.
 */
const optionalText = (length: number) => v.pipe(v.string(), v.maxLength(length))
/**
 * Blank stands for no version. Anything else must be a full version: `1.2.0` passes and `1.2`
 * doesn't.
 */
const optionalVersion = v.pipe(
  v.string(),
  v.check(text => text === '' || semver.valid(text) !== null, 'must be a version such as 1.2.0'),
)

/**
 * `link` is a field of the form only; the route turns it into the `cta` of the announcement.
 */
const announcementForm = v.strictObject({
  presentation: v.picklist(presentations),
  title: textUpTo(255),
  summary: optionalText(1000),
  content_markdown: optionalText(100_000),
  link: optionalText(2000),
})
const policyForm = v.strictObject({
  min_supported_version: optionalVersion,
  target_version: optionalVersion,
  reason: optionalText(500),
})

interface NoticePageDependencies {
  announcements: Announcements
  releasePolicy: ReleasePolicy
}

/** The forms have pages of their own, since the developers' page reloads itself. */
export function noticePageRoutes({ announcements, releasePolicy }: NoticePageDependencies): Route[] {
  return [
    route(`GET ${announcementsPath}`, {}, () => pageReply('Publish an announcement', announcementPage())),
    formRoute(announcementsPath, { form: announcementForm }, ({ body: { link, ...announcement } }) => {
      // A blank link spreads nothing, so the `cta: null` that every stored announcement starts
      // from remains. A filled one becomes a `cta` of kind `url` with an empty label.
      announcements.publish({ ...announcement, ...(link && { cta: { kind: 'url', label: '', value: link } }) })
      // The redirect makes the browser load the next page with GET, so reloading that page doesn't
      // publish a second time.
      return seeOther('/developers')
    }),
    formRoute(`${announcementsPath}/:id/withdraw`, { params: v.object({ id: digitsIn(1) }) }, ({ params }) => {
      // Withdrawing an id that is already gone deletes no row and ends in the same redirect, so a
      // second press does no harm.
      announcements.withdraw(params.id)
      return seeOther('/developers')
    }),
    route(`GET ${policyPath}`, {}, () => pageReply('Set the release policy', policyPage(releasePolicy))),
    formRoute(policyPath, { form: policyForm }, ({ body }) => {
      // A blank minimum would replace the default when the rules are read, since a stored empty
      // string counts as a value. `0.0.0` keeps the meaning that nothing is blocked and gives the
      // sentence on the developers' page a version to name.
      releasePolicy.set({ ...body, min_supported_version: body.min_supported_version || '0.0.0' })
      return seeOther('/developers')
    }),
  ]
}

export function noticeSections({ announcements, releasePolicy }: NoticePageDependencies): Html {
  // Only announcements in force are listed, so an expired one has no button here.
  const rows = announcements
    .current()
    .map(({ id, title, presentation }) => [
      title,
      presentation,
      formButton(`${announcementsPath}/${id}/withdraw`, 'Withdraw'),
    ])
  const list = [
    table(['Title', 'Shown as', 'Actions'], rows),
    html`<p><a href="${announcementsPath}">Publish an announcement</a></p>`,
  ]
  const rule = `Versions below ${releasePolicy.current().min_supported_version} are blocked until they are updated.`
  return html`${section('Announcements', 'Every signed-in desktop shows them at once.', list)}
    ${section('Release policy', rule, html`<p><a href="${policyPath}">Set the release policy</a></p>`)}`
}

function announcementPage(): Html {
  const options = presentations.map(name => html`<option>${name}</option>`)
  // The form names no action, so it posts to the address of the page itself, where the matching
  // form route listens.
  const form = html`
    <form method="post" enctype="multipart/form-data">
      <label>Shown as <select name="presentation">${options}</select></label>
      <label>Title <input name="title" maxlength="255" required></label>
      ${field('Summary', 'summary')}
      <label>Text <textarea name="content_markdown"></textarea></label>
      ${field('Link', 'link')}
      <button>Publish</button>
    </form>`
  return section('Announcement', 'A link opens only if the build lists its host in announcementLinkHosts.', form)
}

function policyPage(releasePolicy: ReleasePolicy): Html {
  // The inputs start with the present rules because setting them replaces all of them: a field
  // that is left alone must be sent again to be kept.
  const { min_supported_version, target_version, reason } = releasePolicy.current()
  const form = html`
    <form method="post" enctype="multipart/form-data">
      ${field('Oldest supported version', 'min_supported_version', min_supported_version)}
      ${field('Recommended version', 'target_version', target_version)}
      ${field('Reason', 'reason', reason)}
      <button>Set</button>
    </form>`
  return section('Release policy', 'A version below the oldest supported one offers nothing but its update.', form)
}

function field(label: string, name: string, value = ''): Html {
  return html`<label>${label} <input name="${name}" value="${value}"></label>`
}
