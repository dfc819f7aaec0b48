/*
 * Sends settings for a local MCP server, first four that must be refused and then valid ones, and
 * reads back what was stored. The update helper starts from a valid request and lets a case
 * override part of it, so each refusal is down to the one field that was changed.
 */
import { mkdir, realpath, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInDesktop } from './signed-in-desktop.fixture.ts'

test('a local MCP server is stored only when its files are there, and can be switched off', async () => {
  const { ask, shell } = await aSignedInDesktop(await startServices())
  // Resolved first, because the temporary folder may itself lie behind a link and the stored path
  // is compared literally.
  const repository = await realpath(await temporaryFolder())
  const python = join(repository, 'python')
  await mkdir(join(repository, 'services/local_mcp'), { recursive: true })
  // Empty files are enough here: the checks pass without anything that Python could run.
  await Promise.all([python, join(repository, 'services/local_mcp/__main__.py')].map(path => writeFile(path, '')))
  const update = (fields: object) =>
    shell.messages.invoke('vrd:mcp-config-update', { enabled: true, python, repository, ...fields })

  const refusals: [fields: object, message: string][] = [
    [{ cloud: true }, '本地 MCP 配置无效。'],
    [{ python: `${python}\n` }, '请选择有效的 Python 可执行文件。'],
    [{ repository: join(repository, 'gone') }, '本地 MCP 仓库不存在或无法访问。'],
    [{ repository: python }, '请选择包含 services/local_mcp/__main__.py 的仓库和可用的 Python 文件。'],
  ]
  for (const [fields, message] of refusals) expect(await update(fields)).toMatchObject({ message })

  await update({})
  expect(await ask('vrd:mcp-config')).toMatchObject({ value: { enabled: true, python, repository } })
  // The helper still sends the Python path, but a server that is switched off reads back without
  // one.
  await update({ enabled: false })
  expect(await ask('vrd:mcp-config')).toMatchObject({ value: { enabled: false, python: null } })
})
