/*
 * Tests the sub-agents of an opened cloud session through its view, with a fake service answering
 * the queries. The fixture's answers are worked out from a mutable object at each query, so a test
 * changes that object and lets five seconds pass, the pause between two reads of a visible page.
 */
import { expect, test } from 'vitest'
import { anAgentNode } from '../../../common/conversation/conversation.fixture.ts'
import type { RemoteQuery } from '../../../common/remote/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { panelTreeOf } from './agent-tree-store.ts'
import { aCloudView, aRead, messages } from './session.fixture.ts'

async function aSessionWithAgent() {
  const computer = {
    tree: { rootThreadId: 's1', nodes: [anAgentNode({ threadId: 'c1' })], treeStatus: 'children_running' },
    newest: messages(3, 4),
  }
  const answer = ({ kind, cursor }: RemoteQuery) => {
    if (kind === 'agents') return aRead(computer.tree)
    // Every query other than 'agents' gets a page of history. The older page ends with message 3,
    // which the newest one also starts with, so joining them must not show it twice.
    return aRead({ state: { items: cursor ? messages(1, 3) : computer.newest }, next_cursor: cursor ? null : 'older' })
  }
  const page = await aCloudView({ computer: { capabilities: { agents: true } }, answers: { 'POST /query': answer } })
  return { ...page, computer, agents: page.view.state.open.agents }
}

test('a sub-agent’s conversation is read once it is chosen, and grows at both ends', async () => {
  const { agents, computer, sent } = await aSessionWithAgent()
  await expect(agents.select('c2')).rejects.toThrow('子任务归属尚未同步')
  expect(agents.state.open).toBe(false)
  // The refused choice has sent nothing: this is the tree's own first read.
  expect(sent('POST /query')).toEqual([{ kind: 'agents' }])

  await agents.select('c1')
  await pass()
  expect(panelTreeOf(agents.state)?.nodes[0]?.hasMoreHistory).toBe(true)
  await agents.act({ kind: 'agentHistory', sessionId: 's1', threadId: 'c1' })
  const ofNextTurn = messages(5, 5).map(item => ({ ...item, id: 'u:5' }))
  // The new page starts at message 4 and so overlaps the run from 1 to 4 that is held by now. The
  // result must keep the old start and gain the new end.
  computer.newest = [...messages(4, 4), ...ofNextTurn]
  await pass(5000)
  expect(panelTreeOf(agents.state)).toMatchObject({
    nodes: [{ hasMoreHistory: false }],
    selectedState: { items: [...messages(1, 4), ...ofNextTurn] },
  })
})

test('another session’s tree is ignored, and that of a computer that has stopped keeps nothing active', async () => {
  const { view, agents, computer, answers } = await aSessionWithAgent()
  computer.tree = { rootThreadId: 's2', nodes: [], treeStatus: 'idle' }
  await pass(5000)
  // The tree of s2 has no nodes, so the one node left shows that the earlier tree was kept.
  expect(agents.state.tree?.nodes.length).toBe(1)
  expect(view.state.conditions.active).toBe(true)
  answers['POST /query'] = { state: 'stopped' }
  await pass(5000)
  expect(panelTreeOf(agents.state)?.error).toBe('云端电脑暂不可用，已有内容仍保留。')
  // The kept tree still says 'children_running', but the error stops it from counting.
  expect(view.state.conditions.active).toBe(false)
})
