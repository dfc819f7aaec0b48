import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { FakeShell } from '../../../shell/fake-shell.fixture.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { registerAppProtocol } from './app-protocol.ts'

test.each([
  ['GET', 'vrd://desktop/index.html?query#fragment', 200, 'the page'],
  ['POST', 'vrd://desktop/index.html', 403, 'Forbidden'],
  ['GET', 'vrd://elsewhere/index.html', 403, 'Forbidden'],
  ['GET', 'vrd://desktop/..%2Fsecret', 403, 'Forbidden'],
  ['GET', 'vrd://desktop/link', 403, 'Forbidden'],
  ['GET', 'vrd://desktop/missing.js', 404, 'Not found'],
  ['GET', 'vrd://desktop/%E0%A4', 404, 'Not found'],
  ['GET', 'vrd://desktop/', 404, 'Not found'],
])('%s %s answers %i', async (method, url, status, content) => {
  const folder = await temporaryFolder()
  await mkdir(join(folder, 'pages'))
  await writeFile(join(folder, 'pages/index.html'), 'the page')
  await writeFile(join(folder, 'secret'), 'the secret')
  await symlink('../secret', join(folder, 'pages/link'))
  const shell = new FakeShell()
  await registerAppProtocol(shell.pages, join(folder, 'pages'))

  const { body, ...response } = await shell.requestPage(url, method)

  expect(response.status).toBe(status)
  expect(typeof body === 'string' ? body : await text(body as AsyncIterable<Uint8Array>)).toBe(content)
})
