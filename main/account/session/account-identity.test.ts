import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { serviceEnvironment } from '../../../common/build.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { resolveServiceEnvironment } from '../http/service-origin.ts'
import { deriveAccountIdentity, findAccountDirectory, normalizeAccountPhone } from './account-identity.ts'

const identity = deriveAccountIdentity('+8613800000001', 'https://services.example')

test.each([
  ['13800000001', 'cn:13800000001'],
  [' +86 (138) 0000-0001 ', 'cn:13800000001'],
  ['008613800000001', 'cn:13800000001'],
  ['8613800000001', 'cn:13800000001'],
  ['+49 30 123456', 'global:4930123456'],
  ['004930123456', 'global:4930123456'],
])('the phone number %j is %s', (phone, key) => {
  expect(normalizeAccountPhone(phone)).toBe(key)
})

test.each(['', '123456', '138****0001', '../13800000001'])('%j is no phone number', phone => {
  expect(() => normalizeAccountPhone(phone)).toThrow('Invalid account phone')
})

test('keys are hashed as earlier versions hashed them, or their folders would be lost', () => {
  const variants = ['13800000001', '+8613800000001', '008613800000001', '8613800000001']
  expect(identity).toEqual({
    canonical: sha256Hex('vrd-account-phone-v1\ncn:13800000001'),
    legacyCandidates: variants.map(variant => sha256Hex(`http://services.example\n${variant}`)),
    httpsCandidates: variants.map(variant => sha256Hex(`https://services.example\n${variant}`)),
    legacy: sha256Hex('http://services.example\n13800000001'),
  })
  expect(deriveAccountIdentity('+49 30 123456', 'https://a').legacyCandidates).toEqual([
    sha256Hex('http://a\n+49 30 123456'),
  ])
})

test('an account keeps the earliest form of key that it has folders under', async () => {
  const accounts = await temporaryFolder()
  const settings = await temporaryFolder()
  const find = () => findAccountDirectory(accounts, identity, settings)
  const [httpsKey = ''] = identity.httpsCandidates
  const canonicalSettings = join(settings, sha256Hex(identity.canonical))

  await mkdir(canonicalSettings)
  expect(await find()).toBe(identity.legacy)
  await writeFile(join(canonicalSettings, 'settings.encrypted'), '')
  expect(await find()).toBe(identity.canonical)
  await mkdir(join(accounts, httpsKey))
  expect(await find()).toBe(httpsKey)
})

test('only an unpackaged run can be pointed at other services', () => {
  const variables = { VRD_TEST_SERVICE_ORIGIN: 'http://127.0.0.1:5000/' }
  expect(resolveServiceEnvironment(variables, false)).toEqual({
    environment: 'develop',
    origin: 'http://127.0.0.1:5000',
  })
  expect(resolveServiceEnvironment(variables, true)).toBe(serviceEnvironment)
})
