/*
 * Publishes three components, each through a signed description and an archive route. A
 * description takes its facts from the shelf, which may first have to pack the component, and
 * names a URL containing the archive's digest. The archive route for that URL asks the shelf again
 * and streams the file, so the URL built in one must match the path declared in the other.
 */
import { join } from 'node:path'
import * as v from 'valibot'
import { HttpRefusal } from '../http/http-refusal.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { fileReply } from './file-reply.ts'
import type { ReleaseKey } from './release-key.ts'
import type { Shelf } from './shelf.ts'

interface DownloadRecords {
  origin: string
  shelf: Shelf
  releaseKey: ReleaseKey
}

const target = { platform: 'linux', arch: 'x64' }
const scienceBase = '/updates/vrd/environments/science-base/linux-x64'
const officeBase = '/updates/vrd/components/office-preview'
/**
 * Part of the archive's path as well as the description; LibreOffice's own version travels
 * separately in the facts.
 */
const officeVersion = '1.0.0'

/** The descriptions are signed when they are asked for, since they name this run's origin. */
export function downloadRoutes({ origin, shelf, releaseKey }: DownloadRecords): Route[] {
  const signed = (id: string, description: object) =>
    json(releaseKey.sign({ schema: 1, id, ...target, ...description }))

  // The digest alone decides: a link to an archive that has since been replaced gets a 404, not
  // different bytes. The file name at the end of some paths isn't compared.
  const archiveRoute = (path: `/${string}`, name: 'science' | 'office' | 'blender') =>
    route(`GET ${path}`, { params: v.object({ digest: v.string() }) }, async ({ params, request }) => {
      const { folder, file, bytes, sha256 } = await shelf.get(name)
      if (params.digest !== sha256) throw new HttpRefusal(404, 'FILE_NOT_FOUND', 'No archive has this digest')
      return fileReply(join(folder, file), bytes, request.headers.range)
    })

  return [
    route(`GET ${scienceBase}/stable.json`, {}, async () => {
      // `folder` is a path on this machine, so it is taken out before the rest is signed and
      // published.
      const { folder: _, ...facts } = await shelf.get('science')
      const url = `${origin}${scienceBase}/${facts.sha256}/${facts.file}`
      const interpreters = { python: 'env/bin/python', rscript: 'env/bin/Rscript' }
      return signed('science-base', { ...facts, ...interpreters, appRange: '>=0.1.0-0', url })
    }),
    archiveRoute(`${scienceBase}/:digest/*file`, 'science'),

    route(`GET ${officeBase}/linux-x64/descriptor.json`, {}, async () => {
      const { folder: _, file: __, ...facts } = await shelf.get('office')
      const url = `${origin}${officeBase}/${officeVersion}/linux-x64/${facts.sha256}.tar.gz`
      return signed('office-preview', {
        ...facts,
        version: officeVersion,
        executable: 'LibreOffice/program/soffice',
        url,
      })
    }),
    archiveRoute(`${officeBase}/${officeVersion}/linux-x64/:digest.tar.gz`, 'office'),

    route('GET /release/linux-x64/descriptor.json', {}, async () => {
      const { version, bytes, sha256 } = await shelf.get('blender')
      const url = `${origin}/release/${sha256}/blender-${version}-linux-x64.deb`
      return signed('blender', { version, format: 'deb', bytes, sha256, url })
    }),
    archiveRoute('/release/:digest/*file', 'blender'),
  ]
}
