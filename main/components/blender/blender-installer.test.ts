import { readFile, writeFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publishBlender, trustIn } from '../../../tests/support/samples/small-components.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { BlenderInstaller } from './blender-installer.ts'

async function aComputer() {
  const [services, root] = await Promise.all([startServices(), temporaryFolder()])
  await publishBlender(services)
  const system = { openFile: vi.fn(async (_path: string) => {}), revealFile: vi.fn(async (_path: string) => {}) }
  async function start() {
    const blender = new BlenderInstaller({ root, trust: trustIn(services), retryDelayMs: 1, ...system })
    onTestFinished(() => blender.dispose())
    await blender.initialize()
    return blender
  }
  return { services, system, start, blender: await start() }
}

test('is downloaded once for two who ask, handed to the system, and removed', async () => {
  const { services, system, blender } = await aComputer()
  await expect(blender.reveal()).rejects.toThrow('请先下载 Blender 安装包。')
  // Three bad answers use up all the tries of one call, so the first download fails and the next
  // one meets a working service.
  services.faults.next(/\.deb/, faults.answerWith(502), 3)
  await expect(blender.ensureDownloaded()).rejects.toMatchObject({ code: 'BLENDER_NETWORK' })

  // Not awaited yet, so that the removal comes while the download is still under way.
  const both = Promise.all([blender.ensureDownloaded(), blender.ensureDownloaded()])
  await expect(blender.manage('remove')).rejects.toMatchObject({ code: 'BLENDER_BUSY' })
  const [path] = await both
  expect(basename(path)).toBe('blender-3.4.1-linux-x64.deb')
  // Three refused tries and one good download: the two callers shared the fourth request.
  expect(services.requests(/\.deb/).length).toBe(4)
  await blender.open()
  expect(system.openFile).toHaveBeenCalledWith(path)
  system.openFile.mockRejectedValue(new Error('No program for it'))
  await expect(blender.open()).rejects.toMatchObject({ code: 'BLENDER_OPEN' })
  expect((await blender.manage('remove')).phase).toBe('missing')
  await expect(readFile(path)).rejects.toThrow('ENOENT')
})

test('an installer that was swapped for one of its size is never opened, and is downloaded anew', async () => {
  const { system, blender, start } = await aComputer()
  const path = await blender.ensureDownloaded()
  // Reversing the bytes keeps the size but changes the checksum. The restart looks at the size
  // alone and so reports the file as downloaded; only opening it brings the difference to light.
  await writeFile(path, (await readFile(path)).reverse())
  const restarted = await start()
  expect(restarted.state.phase).toBe('downloaded')
  await expect(restarted.open()).rejects.toMatchObject({ code: 'BLENDER_CHECKSUM' })
  expect(restarted.state.phase).toBe('missing')
  expect(system.openFile.mock.calls).toEqual([])
  await restarted.ensureDownloaded()
  expect((await restarted.manage('verify')).message).toBe('Blender 安装包校验通过。')
})
