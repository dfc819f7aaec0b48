/*
 * Follows a release from its publication to its withdrawal through the pages, taking the archive's
 * link and the withdrawal's address from their HTML.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'

test("the download page leads to the channel's archive, until the developers' page withdraws it", async () => {
  const services = await startServices()
  const archive = join(services.dataFolder, 'archive')
  await writeFile(archive, 'packed')
  // Publishing twice shows that the later version is the one offered.
  for (const version of ['1.0.0', '1.1.0'])
    await services.office.releases.publish({ version, channel: 'latest', archive })
  const read = async (path: string) => (await services.request(`GET ${path}`)).text()
  const withdraw = async (origin: string) => {
    // The first match is the right one, because only channels with a release get a button and just
    // `latest` has one.
    const [, action] = /action="([^"]+withdraw)"/.exec(await read('/developers')) ?? []
    return (await services.request(`POST ${action}`, { headers: { origin } })).status
  }

  const [, link = ''] = /<a href="([^"]+1\.1\.0[^"]+)"/.exec(await read('/updates/vrd/?channel=latest')) ?? []
  expect(await read('/updates/vrd/')).toContain('尚未发布版本')
  // A form sent from another origin is refused, and the archive being readable afterwards shows
  // that nothing was withdrawn.
  expect(await withdraw('https://other.example')).toBe(403)
  expect(await read(link)).toBe('packed')

  await withdraw(services.origin)
  // The second path swaps the archive's name for the feed's, since both must be gone.
  for (const path of [link, link.replace(/[^/]+$/, 'beta-linux.yml')]) {
    expect((await services.request(`GET ${path}`)).status).toBe(404)
  }
})
