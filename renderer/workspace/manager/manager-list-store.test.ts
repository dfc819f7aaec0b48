/*
 * Runs a batch over one cloud project and three local ones against a fake desktop, and checks the
 * order of the requests, what stays ticked and the message.
 */
import { expect, test } from 'vitest'
import { aProject } from '../../../common/workbench/workbench.fixture.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aComputer, aWorkspace, computerId } from '../../remote/cloud.fixture.ts'
import { ProjectList } from '../projects/project-list.ts'
import { ManagerListStore } from './manager-list-store.ts'

test('a batch goes on after a refusal, and leaves ticked what it could not archive', async () => {
  const { desktop } = new FakeDesktop()
  const projects = new ProjectList(desktop, 1)
  // The computer is stopped, so its project fails before anything is run, although `run` below
  // would succeed. That is why its key stays ticked but its id is never asked for.
  projects.computers.accept(aWorkspace({ computer: aComputer({ state: 'stopped' }) }))
  projects.show([
    aProject({ id: 'last', position: 2 }),
    aProject({ id: 'busy', position: 1 }),
    aProject({ id: 'pinned', position: 3, metadata: { 'vrd.pinned': 'true' } }),
  ])
  const asked: string[] = []
  const list = new ManagerListStore({
    desktop,
    projects,
    cloudOperations: { run: async () => true, retry() {} },
    workbench: {
      async execute(request) {
        if (request.kind === 'projectUpdate' && request.archived) asked.push(request.id)
        // Refuses `busy` alone, so `last` shows that the batch goes on.
        return asked.at(-1) !== 'busy'
      },
      setError() {},
    },
  })

  await list.runBatch(projects.state.entries)
  // The pinned project comes first despite its position of 3, and the others follow by position.
  expect(asked).toEqual(['pinned', 'busy', 'last'])
  expect(list.state).toMatchObject({
    ticked: [`["cloud","${computerId}","p1"]`, '["local","busy"]'],
    batchMessage: '2 个项目未完成，请核对状态后重试。',
  })
  await list.refresh()
  expect(list.state.batchMessage).toBe('')
})
