/*
 * Runs the failure views in a headless window on the gallery page, with a fake desktop behind it.
 * Each case opens a window of its own, acts through the roles and texts that a user meets, and
 * then checks which reports the desktop was asked to file.
 */
import { expect, test } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

async function aGallery() {
  // "sent" is a final answer, so a further report within a test stems from a further failure and
  // not from a retry.
  const fake = new FakeDesktop().answer('vrd:report-error', ({ id }) => ({ id, status: 'sent' as const }))
  const page = await openWindow(fake, { folder: 'out/gallery' })
  return { fake, section: page.getByRole('region', { name: '出错时' }), reports: () => fake.asked('vrd:report-error') }
}

test('an alert words a quota failure, files it once and lets its number be copied', async () => {
  const { fake, section, reports } = await aGallery()
  await section.getByText('预计于 5月24日 09:05 重置。当前任务已暂停，会话内容已保留。').waitFor()
  await section.locator('.vrd-notice-footer').getByRole('button', { name: '重试', exact: true }).waitFor()

  // Copying has no answer yet, so this click must end in the failed state. The fake records it all
  // the same, which is why the successful copy is found at index 1 below.
  await section.getByRole('button', { name: '复制报错记录' }).click()
  await section.getByText('未能复制，请重试').waitFor()
  fake.answer('vrd:copy-text', () => null)
  await section.getByRole('button', { name: '复制失败，点击重试' }).click()
  const title = await section.getByRole('button', { name: '已复制报错 ID' }).getAttribute('title')

  const id = fake.asked('vrd:copy-text')[1]
  // The report holds the original message, although the alert shows a reworded one.
  expect(reports()).toEqual([{ id, message: '周额度已用完，预计于 5月24日 09:05 重置' }])
  expect(title).toBe(`错误记录已上报 · ${id}`)
})

test('a dismissal hides one failure, not the next', async () => {
  const { section, reports } = await aGallery()
  await section.getByRole('button', { name: '关闭提示' }).click()
  expect(await section.getByRole('alert').count()).toBe(0)
  await section.getByRole('button', { name: '换一个错误' }).click()
  await section.getByText('项目读取失败。').waitFor()
  // The second report may arrive after its text is visible, hence the polling.
  await expect.poll(() => new Set(reports().map(report => report.id)).size).toBe(2)
})

test('a region that fails takes the focus, reports nothing of what was thrown, and comes back', async () => {
  const { section, reports } = await aGallery()
  const breakIt = section.getByRole('button', { name: '让预览出错' })
  await breakIt.click()
  // The selector matches only while the region has the focus, so finding the number inside it also
  // proves that the focus was moved.
  const failure = section.locator('[data-render-error=preview]:focus')
  const id = (await failure.getByText('报错编号：').innerText()).replace('报错编号：', '')
  await expect
    .poll(() => reports().at(-1))
    .toEqual({ id, message: 'RENDER_FAILED', errorCode: 'RENDER_FAILED', module: 'renderer.preview', stage: 'render' })

  // The region has to recover in two ways: first by its own button, then, after failing again, by
  // a new reset key.
  await failure.getByRole('button', { name: '重新打开预览' }).click()
  await breakIt.click()
  // This changes the boundary's reset key.
  await section.getByRole('button', { name: '换一个错误' }).click()
  await breakIt.waitFor()
})
