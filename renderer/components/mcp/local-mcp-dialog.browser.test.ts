/*
 * Drives the local MCP dialog in a headless window against a fake desktop. One test walks through
 * a refused save and then a successful one with the switch off, checking what the form keeps and
 * what is sent.
 */
import { expect, test } from 'vitest'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()
const off = { enabled: false, configured: false, python: null, repository: null, cloudEnabled: true }

test('a refused save keeps the paths, and switching off sends none of them', async () => {
  const fake = new FakeDesktop()
    .answer('vrd:mcp-config', () => off)
    .answer('vrd:mcp-choose-python', () => '/opt/venv/bin/python')
    .refuse('vrd:mcp-config-update', 'MCP_LOCAL_INVALID', '请选择有效的本地 MCP 仓库目录。')
  const page = await openWindow(fake, { folder: 'out/gallery' })
  await page.goto(new URL('?local-mcp', page.url()).href)
  const press = (name: string) => page.getByRole('button', { name }).click()
  const python = page.getByRole('textbox', { name: 'Python 可执行文件' })

  await page.getByRole('switch').click()
  await press('选择文件')
  await expect.poll(() => python.inputValue()).toBe('/opt/venv/bin/python')
  await press('保存配置')
  await page.getByRole('alert').getByText('请选择有效的本地 MCP 仓库目录。').waitFor()
  expect(await python.inputValue()).toBe('/opt/venv/bin/python')
  expect(await accessibilityProblems(page)).toEqual([])
  await page.screenshot({ path: 'out/tour/local-mcp/refused.png' })

  // Replaces the refusal, so the next save goes through.
  fake.answer('vrd:mcp-config-update', () => off)
  // The refused save left the switch on, so this click turns it off.
  await page.getByRole('switch').click()
  await press('保存配置')
  await page.getByText('已保存。').waitFor()
  // The form still held the chosen Python path when this save was pressed, yet neither path is in
  // the request.
  expect(fake.asked('vrd:mcp-config-update').at(-1)).toEqual({ enabled: false })
})
