import type { BrowserAdapter } from '../tools/index.ts'

/** The browser knows tasks by their root thread, so a child acts in its root's task under its own name. */
export function childBrowserAdapter(root: BrowserAdapter, rootThreadId: string, childThreadId: string): BrowserAdapter {
  return {
    access: root.access,
    async execute(tool, args, context) {
      if (context.taskId !== childThreadId) throw new Error('AGENT_NOT_IN_TREE')
      await context.check()
      return root.execute(tool, args, { ...context, taskId: rootThreadId, agentThreadId: childThreadId })
    },
    endTurn: async (_task, _agent, turnId, status) => root.endTurn?.(rootThreadId, childThreadId, turnId, status),
    cancelAgent: async (_task, _agent, turnId) => root.cancelAgent?.(rootThreadId, childThreadId, turnId),
    async prepareHumanAction(_task, check) {
      await check()
      await root.prepareHumanAction?.(rootThreadId, check)
      await check()
    },
  }
}
