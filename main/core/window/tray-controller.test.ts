import { expect, test, vi } from 'vitest'
import { FakeShell } from '../../../shell/fake-shell.fixture.ts'
import { drawUnreadOverlay } from './tray-art.ts'
import { TrayController } from './tray-controller.ts'

async function aTray(shell: FakeShell) {
  const navigate = vi.fn()
  const controller = new TrayController({ shell, show: vi.fn(), navigate })
  await controller.start('icon.png')
  return { controller, navigate }
}

test.each([
  [150, 3, '99+', ['协作 · 150 条未读消息', '任务 · 3 个提醒']],
  [-2, 2.7, '2', ['协作消息', '任务 · 2 个提醒']],
  [0, 0, '', ['协作消息', '查看任务']],
])('%d messages and %d reminders show the badge %j', async (messages, reminders, badge, entries) => {
  const shell = new FakeShell({ platform: 'darwin' })
  const { controller, navigate } = await aTray(shell)

  controller.unread(messages)
  controller.tasks(reminders)
  shell.tray?.choose('设置')

  expect(shell.callsOf('dock.setBadge').at(-1)).toEqual([badge])
  expect(shell.tray?.labels).toEqual(['打开 Virelo', ...entries, '设置', '-', '退出 Virelo'])
  expect(navigate).toHaveBeenCalledWith('settings')
})

test('Windows marks both icons while something is unread', async () => {
  const shell = new FakeShell({ platform: 'win32' })
  const { controller } = await aTray(shell)
  const cornerAlpha = () => shell.tray?.image.pixels[(19 * 24 + 19) * 4 + 3]

  controller.unread(1)
  expect(cornerAlpha()).toBe(255)
  expect(shell.callsOf('dock.setOverlay').at(-1)?.[1]).toBe('1 条未读消息，0 个任务提醒')

  controller.unread(0)
  expect(cornerAlpha()).toBe(0)
  expect(shell.callsOf('dock.setOverlay').at(-1)).toEqual([undefined, ''])
})

test('the overlay is a red disc with a soft edge', () => {
  const { pixels } = drawUnreadOverlay()
  const pixelAt = (x: number) => [...pixels.subarray((31 * 64 + x) * 4).slice(0, 4)]
  expect([31, 53, 54].map(pixelAt)).toEqual([
    [68, 68, 239, 255],
    [34, 34, 118, 126],
    [0, 0, 0, 0],
  ])
})

test.each([
  ['linux', false],
  ['darwin', true],
] as const)('when no tray can be made on %s, a hidden window can come back: %s', async (platform, canRestore) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const shell = new FakeShell({ platform })
  vi.spyOn(shell, 'createTray').mockRejectedValue(new Error('no bus'))

  expect((await aTray(shell)).controller.canRestore).toBe(canRestore)
})
