/*
 * Serves the download pages and, for every channel, its feed, its archive and the developers'
 * withdrawal. Handlers ask `Releases` anew on each request, so the routes exist from the start and
 * channels can gain or lose a release while the services run.
 */
import { join } from 'node:path'
import * as v from 'valibot'
import { formRoute, seeOther } from '../developers/forms.ts'
import { fileReply } from '../downloads/file-reply.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { content } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { downloadPage } from './pages.ts'
import { type Channel, channels, feedFile, feedFolderPath, type Releases } from './releases.ts'

/**
 * Other channels are refused in the query. `internal` has a page at its own address.
 */
const pageQuery = v.strictObject({ channel: v.optional(v.picklist(['stable', 'latest']), 'stable') })

/** Every start asks for the feed, so a channel without a release isn't worth a line among the refusals. */
const noRelease = { ...content('text/plain', 'This channel has no release'), status: 404 }

export function releaseRoutes({ releases }: { releases: Releases }): Route[] {
  return [
    route('GET /updates/vrd/', { query: pageQuery }, ({ query }) => downloadPage(releases, query.channel)),
    route('GET /updates/vrd/vltest/', {}, () => downloadPage(releases, 'internal')),
    ...channels.flatMap(channel => channelRoutes(releases, channel)),
  ]
}

function channelRoutes(releases: Releases, channel: Channel): Route[] {
  const folder = feedFolderPath(channel)
  return [
    route(`GET ${folder}/${feedFile}`, {}, () => {
      // The stored text is sent as it is, so the signature in it arrives unchanged.
      const feed = releases.findFeed(channel)
      return feed ? content('application/yaml', feed) : noRelease
    }),
    route(`GET ${folder}/*file`, { params: v.object({ file: v.string() }) }, ({ params, request }) => {
      const release = releases.find(channel)
      // The requested name is compared with the current archive's and isn't used to build a path,
      // so no other file in the folder can be reached. Without a release the left side is
      // undefined, which no name equals, and the answer is 404 as well.
      if (release?.file !== params.file) throw new HttpRefusal(404, 'FILE_NOT_FOUND', 'No release has this archive')
      // The range header is passed on so that a part of the archive can be asked for.
      return fileReply(join(releases.folderOf(channel), release.file), release.size, request.headers.range)
    }),
    formRoute(`/developers/releases/${channel}/withdraw`, {}, () => {
      // Feed and archive go together, and the redirect then loads the developers' page without the
      // row.
      releases.withdraw(channel)
      return seeOther('/developers')
    }),
  ]
}
