/*
 * Drives the picture store and the lease keeper through a faked desktop and service, on a clock
 * that `pass` moves. Each test builds its own page with `aPageWithLeases` and may alter the
 * returned `service` while it runs, to refuse paths or to change the status of the lease answers.
 * What is checked is the order of loads, the events raised in the window and the state of the
 * keeper.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../base/page.fixture.ts'
import { aMessengerPage } from '../messenger-page.fixture.ts'
import { resetCollaborationWindowState, startCollaborationSync } from '../sync/collaboration-sync.ts'
import { MediaLeaseKeeper } from './media-lease-keeper.ts'
import { acquireCollaborationImage } from './window-media.ts'

const pathOf = (name: string | number) => `/api/v1/collaboration/direct-file-grants/${name}/preview`
const picture = { status: 200, contentType: 'image/png', bytes: new Uint8Array(1) }

async function aPageWithLeases() {
  // Read afresh at each lease request, so a change made halfway through a test counts from the
  // next request on.
  const service = { status: 200, refused: [] as string[] }
  const page = await aMessengerPage(({ method, body }) => {
    if (method === 'GET') return aReply('the file')
    const { paths } = body as { paths: string[] }
    const items = paths.map(path => ({ path, allowed: !service.refused.includes(path), lease_seconds: 30 }))
    return aReply({ items }, { status: service.status })
  })
  page.fake.answer('vrd:collaboration-image', () => picture)
  return { ...page, service }
}

test('six pictures load at once, the newest first; one load serves two views, and none a view that has left', async () => {
  const { fake } = await aPageWithLeases()
  const loads = fake.hold('vrd:collaboration-image')
  // Nine handles on eight paths: day 8 is acquired twice and must be loaded once.
  const handles = [1, 2, 3, 4, 5, 6, 7, 8, 8].map(day => acquireCollaborationImage(pathOf(day), `2026-03-0${day}`))
  await pass()
  // Days 8 to 3 fill the six places, so day 2 is still waiting when its only view leaves. The
  // place that day 8 then frees goes to day 1.
  handles[1]?.release()
  loads[0]?.resolve(picture)
  await pass()
  expect(fake.asked('vrd:collaboration-image').map(asked => asked.path)).toEqual([8, 7, 6, 5, 4, 3, 1].map(pathOf))
  expect(await handles[7]?.ready).toBe(await handles[8]?.ready)
})

test('a load that spans a change of account fills nothing', async () => {
  const { fake } = await aPageWithLeases()
  const loads = fake.hold('vrd:collaboration-image')
  const { ready } = acquireCollaborationImage(pathOf(1))
  await pass()
  resetCollaborationWindowState()
  // The answer itself is good; only the reset before it makes `ready` reject.
  loads[0]?.resolve(picture)
  await expect(ready).rejects.toThrow('Image cache cleared')
  expect(acquireCollaborationImage(pathOf(1)).url).toBe('')
})

test('a picture on screen stays while its lease is renewed, and goes when it is refused or has none', async () => {
  const { service, raised } = await aPageWithLeases()
  onTestFinished(startCollaborationSync(1))
  for (const path of [pathOf(1), pathOf(2), '/api/v1/other']) acquireCollaborationImage(path)
  // Leases last 30 seconds, so after 50 the two protected pictures are there only through renewal.
  // The third path isn't one that is renewed, and goes when its time is up.
  await pass(50_000)
  service.refused = [pathOf(2)]
  await pass(10_000)
  expect(raised('vrd:media-invalidated')).toEqual([{ path: '/api/v1/other' }, { path: pathOf(2) }])
})

test.each([200, 404])('a previewed file is kept while the service allows it (leases answer %i)', async status => {
  const { service } = await aPageWithLeases()
  service.status = status
  const keeper = new MediaLeaseKeeper([pathOf(1), null], () => {})
  onTestFinished(keeper.start())
  expect(keeper.state.status).toBe('checking')
  await pass(100_000)
  expect(keeper.state.status).toBe('allowed')

  service.status = 503
  await pass(15_000)
  expect(keeper.state.status).toBe('unavailable')
  service.status = status
  keeper.retry()
  await pass()
  expect(keeper.state.status).toBe('allowed')
})
