/*
 * Renders releases for people: a download page for one channel, and a table of all channels'
 * releases for the developers' page. Both read the current release at the time of the request and
 * share one way to link its archive, so a publication or withdrawal shows on the next load.
 */
import { formButton } from '../developers/forms.ts'
import { type Html, html, section, table } from '../developers/html.ts'
import { pageReply } from '../developers/page-frame.ts'
import type { WholeReply } from '../http/reply.ts'
import { type Channel, channels, feedFolderPath, type Release, type Releases } from './releases.ts'

const channelNames = { stable: '稳定版', latest: '最新版', beta: '测试版', internal: '内测版' }

/** What the application opens in the user's browser. */
export function downloadPage(releases: Releases, channel: Channel): WholeReply {
  // A channel without a release still gets its page, with a sentence in place of the link.
  const release = releases.find(channel)
  const name = channelNames[channel]
  const body = release
    ? section(
        `${name} ${release.version}`,
        '解压到可写的目录，退出旧版，再运行其中的 virelo-desktop。',
        details(channel, release),
      )
    : section(name, '此通道尚未发布版本。', '')
  return pageReply('Virelo Desktop', html`<div lang="zh-CN">${body}</div>`)
}

export function releaseSection({ releases }: { releases: Releases }): Html {
  const rows = channels.flatMap(channel => {
    const release = releases.find(channel)
    const withdraw = formButton(`/developers/releases/${channel}/withdraw`, 'Withdraw')
    // The outer brackets are for `flatMap`, which removes one level: a release gives one row, a
    // channel without one gives none.
    return release ? [[channel, release.version, archiveLink(channel, release), withdraw]] : []
  })
  const note = 'Published with: npm run release -- <version> [channel]'
  return section('Releases', note, table(['Channel', 'Version', 'Archive', 'Actions'], rows))
}

function details(channel: Channel, release: Release): Html {
  // Megabytes are decimal here, so 123,456,789 bytes read 123.5 MB. The feed holds the digest in
  // base64, and it is turned into hex, the form that `sha512sum` prints.
  return html`<p>${archiveLink(channel, release)}（${(release.size / 1e6).toFixed(1)} MB）</p>
    <p>SHA-512：<code>${Buffer.from(release.sha512, 'base64').toString('hex')}</code></p>`
}

function archiveLink(channel: Channel, { file }: Release): Html {
  return html`<a href="${feedFolderPath(channel)}/${file}">${file}</a>`
}
