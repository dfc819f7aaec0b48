/*
 * Drives the avatar routes over HTTP: the library, the change from no avatar to a companion to an
 * upload, refused files and repeated requests. Each test starts its own services, so no avatar
 * carries over from one to the next.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

/**
 * Deliberately not square, so that a stored picture can be told from a redrawn one by its size.
 */
const aPng = () =>
  sharp({ create: { width: 40, height: 30, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()

async function anAccountWithoutAvatar() {
  const services = await startServices()
  const token = services.tokenFor(services.addAccount({ avatarId: null }))
  const upload = (bytes: Uint8Array, type: string, headers = {}) => {
    // A new form for each call gets a boundary of its own, on which the last test depends.
    const body = new FormData()
    body.append('file', new Blob([new Uint8Array(bytes)], { type }), 'avatar')
    return services.request('POST /api/auth/upload-avatar', { token, body, headers })
  }
  const read = (query = '') => services.request(`GET /api/auth/avatar${query}`, { token })
  // Reads format and size from the bytes themselves, not from the reply's headers.
  const picture = async (query?: string) => sharp(await (await read(query)).arrayBuffer()).metadata()
  return { services, token, upload, read, picture }
}

test('the library has the digest that the application was built with', async () => {
  const services = await startServices()
  const { body } = await answerOf(services.request('GET /api/auth/avatar-library'))
  // The library hashes its ids joined by line breaks, so a changed, added or reordered id fails
  // here.
  expect(body.digest).toBe('e0f2f2b6ba68da44667ba073a13e4c8db2b888575e09ded8aa34ca9668129143')
})

test('the avatar is missing, then a built-in one, then an upload', async () => {
  const { services, token, upload, read, picture } = await anAccountWithoutAvatar()
  expect(await outcomeOf(read())).toBe('404 AVATAR_NOT_SET')

  const chosen = services.request('POST /api/auth/avatar-selection', { token, body: { avatar_id: 'lab-v1-21' } })
  expect((await answerOf(chosen)).body.avatar_id).toBe('lab-v1-21')
  expect(await picture()).toMatchObject({ format: 'webp', width: 256 })

  // The upload replaces the companion, so `avatar_id` is null again.
  expect((await answerOf(upload(await aPng(), 'image/png'))).body.avatar_id).toBeNull()
  // Without `size` the upload comes back as stored, still a PNG 40 wide; with `size=96` it is
  // drawn as a square.
  expect(await picture()).toMatchObject({ format: 'png', width: 40 })
  expect(await picture('?size=96')).toMatchObject({ width: 96, height: 96 })
})

test('an upload must be the picture that it claims to be', async () => {
  const { upload, read } = await anAccountWithoutAvatar()
  // A PNG declared as JPEG passes the form's schema and fails at the comparison with its first
  // bytes, hence the avatar's own code. The next two, an unlisted type and an empty file, already
  // fail the schema.
  expect(await outcomeOf(upload(await aPng(), 'image/jpeg'))).toBe('422 AVATAR_FORMAT_INVALID')
  expect(await outcomeOf(upload(Buffer.from('<svg/>'), 'image/svg+xml'))).toBe('422 REQUEST_INVALID')
  expect(await outcomeOf(upload(Buffer.alloc(0), 'image/png'))).toBe('422 REQUEST_INVALID')
  // None of the refused uploads has stored anything.
  expect(await outcomeOf(read())).toBe('404 AVATAR_NOT_SET')
})

test('a form that is sent again under its key is the same operation, whatever its boundary', async () => {
  const { services, upload } = await anAccountWithoutAvatar()
  const send = async () => outcomeOf(upload(await aPng(), 'image/png', { 'idempotency-key': 'upload-1' }))
  expect(await send()).toBe('200')
  expect(await send()).toBe('200')
  // Both requests succeed, yet the effect is noted once: the second did not repeat the work.
  expect(services.effects('avatar.changed')).toHaveLength(1)
})
