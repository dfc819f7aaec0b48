/*
 * Drives the gallery in a real window to check when files are prepared and what a drag then sends.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

test('files are prepared when they come into view, and a drag hands over the ticket or says why not', async () => {
  const fake = new FakeDesktop().answer('vrd:file-drag-prepare', ({ source }) => {
    const name = source.kind === 'project-file' ? source.relativePath : ''
    // The table is refused at every request, so its drag can only end in the message.
    if (name.endsWith('.csv')) throw new DesktopError('FILE_UNAVAILABLE', '请选择有效的普通文件。')
    return { ticket: name, name, expiresAt: Date.now() + 12_000 }
  })
  const page = await openWindow(fake, { folder: 'out/gallery' })
  const section = page.getByRole('region', { name: '拖出文件' })
  const drag = (name: string) => section.getByRole('button', { name }).dragTo(section.getByRole('heading'))
  await section.waitFor()
  // Nothing may be asked for while the section is out of view.
  expect(fake.asked('vrd:file-drag-prepare')).toEqual([])
  await section.scrollIntoViewIfNeeded()
  // Coming into view makes two requests, both passive, before any pointer is involved.
  await expect.poll(() => fake.asked('vrd:file-drag-prepare').map(({ passive }) => passive)).toEqual([true, true])

  for (const name of ['结果文件夹', '未保存的报告.md', '生长曲线.csv']) await drag(name)
  await section.getByText('拖出的是已保存的版本').waitFor()
  await section.getByText('请选择有效的普通文件。').waitFor()
  // One ticket for three drags: neither the folder nor the refused table starts anything.
  expect(fake.sent('vrd:file-drag-start')).toEqual([['未保存的报告.md']])
})
