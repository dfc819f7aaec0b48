/*
 * Checks fetchOwnAvatar against a fake desktop in which the own route gives a row's reply and any
 * other path gives a fixed picture, so the text that comes out shows which read was used. Each row
 * also sets the avatar_path that the bootstrap reports and the expected outcome.
 */
import { expect, test, vi } from 'vitest'
import type { BusinessReply } from '../../../common/account/index.ts'
import { StandingDesktop } from '../../shell/desktop.fixture.ts'
import { aPageOn, aReply } from '../page.fixture.ts'
import { fetchOwnAvatar } from './avatar-loader.ts'

const principalPath = '/api/v1/collaboration/principals/me/avatar'
const missing = (code: string) => aReply({ detail: { code } }, { status: 404 })

test.each<[string, BusinessReply, string | null, string | null]>([
  ['a picture', aReply('own picture'), principalPath, 'own picture'],
  ['no picture set', missing('AVATAR_NOT_SET'), principalPath, null],
  ['an empty picture', aReply(''), principalPath, '头像内容为空或过大'],
  ['bytes that are no picture', aReply('rubbish'), principalPath, 'undecodable'],
  ['a server failure', aReply('<html>', { status: 502 }), principalPath, '头像暂不可用。'],
  ['no such route', missing('NOT_FOUND'), principalPath, 'principal picture'],
  ['no such route and no other picture', missing('NOT_FOUND'), null, null],
  ['no such route and someone else’s path', missing('NOT_FOUND'), principalPath.replace('me', 'you'), '头像暂不可用。'],
])('the own avatar, given %s', async (_, ownReply, avatar_path, outcome) => {
  const fake = new StandingDesktop()
  fake.answer('vrd:avatar-read', ({ path }) => (path === '/auth/avatar' ? ownReply : aReply('principal picture')))
  fake.service['/bootstrap'] = { principal: { id: 'me', avatar_path } }
  aPageOn(fake)
  // Text that ends in 'picture' counts as decodable, so 'rubbish' fails here, while the empty blob
  // is refused on its size before it gets this far.
  vi.stubGlobal('createImageBitmap', async (blob: Blob) => {
    if (!(await blob.text()).endsWith('picture')) throw new Error('undecodable')
    return { close() {} }
  })

  const read = fetchOwnAvatar(new AbortController().signal)
  // Folds the three outcomes into one comparable value: a blob's text, null, or an error's
  // message.
  expect(await read.then(blob => blob?.text() ?? null).catch(error => error.message)).toBe(outcome)
})
