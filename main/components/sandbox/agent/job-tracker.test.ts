/*
 * Drives JobTracker on a fake clock with a stub service, in which one project fails and another
 * answers, and compares the seconds at which each was asked.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { Fence } from '../../../../common/fence.ts'
import { SerialQueue } from '../../../../lib/pure/waiting/serial-queue.ts'
import type { SandboxJobClient } from '../job-client.ts'
import { JobTracker } from './job-tracker.ts'
import type { AgentSettingsStore } from './settings.ts'

test('a failing project is tried ever more rarely without holding up another, and recovers', async () => {
  vi.useFakeTimers({ now: 0 })
  // Removes the jitter, so passes come exactly 15 seconds apart.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks())
  const askedAt: Record<string, number[]> = { down: [], up: [] }
  let failing = 'down'
  async function query({ projectId }: { projectId: string }) {
    askedAt[projectId]?.push(performance.now() / 1000)
    if (projectId === failing) throw new Error('The service is down')
    return { jobs: [] }
  }
  // One call without a recorded job, so there is always a project to ask about.
  const read = async (projectId: string) => ({ calls: { call: { marker: 'vrd-1', projectId } }, jobs: {} })
  const tracker = new JobTracker({
    jobs: { query } as unknown as SandboxJobClient,
    store: { read, async write() {} } as unknown as AgentSettingsStore,
    queue: new SerialQueue(),
    fence: () => new Fence(() => [], 'SESSION_CHANGED', ''),
  })
  tracker.watch('down')
  tracker.watch('up')

  await vi.advanceTimersByTimeAsync(900_000)
  // The waits after each failure are 30, 60, 120 and 240 seconds, then 300, the longest allowed:
  // 15 + 30 = 45, 45 + 60 = 105, and so on to 465 + 300 = 765.
  expect(askedAt.down).toEqual([15, 45, 105, 225, 465, 765])
  expect(askedAt.up).toHaveLength(900 / 15)
  expect(['down', 'up'].map(id => tracker.isFailing(id))).toEqual([true, false])

  failing = ''
  await vi.advanceTimersByTimeAsync(180_000)
  expect(tracker.isFailing('down')).toBe(false)
  tracker.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  // The next try is due at 765 + 300 = 1065 and succeeds, so the pass at 1080 asks again. After
  // stop, another minute adds nothing.
  expect(askedAt.down?.slice(6)).toEqual([1065, 1080])
})
