/*
 * Gives the model its tools for working with sub-agents, in two sets: a root thread manages its
 * children, while a child can message its parent and wait for it. Both sets are tables of
 * operations, which are turned into tools once, when the extension is made. A tool call opens an
 * item for the client, runs the operation with the caller as the store has it, and closes the item
 * with the states of the children concerned. The agents' state lives in AgentTree and the store;
 * nothing is kept here between calls.
 */
import * as v from 'valibot'
import type { CollabTool, InputPart } from '../../common/runtime/index.ts'
import { isRecord } from '../../lib/pure/records.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Core } from '../core.ts'
import type { Extension } from '../extension.ts'
import type { StoredThread } from '../store/threads.ts'
import { readArguments } from '../tools/arguments.ts'
import type { Tool, ToolContext } from '../tools/tool.ts'
import { type AgentTree, rootPath } from './agent-tree.ts'

/**
 * Shared by both sets. They have tool names in common, such as `wait`, which cannot clash because
 * a thread is given one set or the other.
 */
const namespace = { name: 'collaboration', description: 'Work with other agents on one task.' }

/** The client counts down by the same rule. */
const waitMs = { default: 30_000, least: 10_000, most: 3_600_000 }

/**
 * Trimming comes before the check for emptiness, so a message of blanks alone is refused, and the
 * operations receive the trimmed text.
 */
const text = v.pipe(v.string(), v.trim(), v.nonEmpty())
/**
 * The pattern allows 1 to 64 characters: a letter or digit, then up to 63 more. A slash is
 * excluded, so a task name cannot pass for a longer path when findChild puts it after the root
 * path.
 */
const spawnSchema = v.object({
  task_name: v.pipe(v.string(), v.regex(/^[a-z0-9][a-z0-9_-]{0,63}$/, 'Use lower-case ASCII letters, digits and "_"')),
  display_name: v.nullish(text),
  message: text,
})
const targetSchema = v.object({ target: text })
const messageSchema = v.object({ target: text, message: text })
/**
 * A timeout above the maximum is refused here, but one below the minimum passes and is raised
 * later by timeoutOf. Missing or null becomes 30000.
 */
const waitSchema = v.object({ timeout_ms: v.nullish(v.pipe(v.number(), v.maxValue(waitMs.most)), waitMs.default) })

const described = (description: string) => ({ type: 'string', description })
const target = described("The agent's task name.")

interface Outcome {
  /**
   * Goes two ways: to the model as JSON, and into the item that the client sees.
   */
  result: Record<string, unknown>
  /** The sub-agents that the call concerned. */
  children: StoredThread[]
}

/**
 * One row of a tool table. An operation reports failure by throwing; runShown puts the message
 * into the item and passes the error on.
 */
interface Operation {
  name: string
  /**
   * The client's name for the call, while `name` is the one that the model uses.
   */
  shownAs: CollabTool
  description: string
  properties: Record<string, object>
  required: string[]
  /**
   * The caller is the root in the root's operations and the sub-agent in the child's. An operation
   * that waits must hand the signal on, or an aborted turn would have to sit out the timeout.
   */
  run(input: unknown, caller: StoredThread, signal: AbortSignal): Outcome | Promise<Outcome>
}

export function collaborationTools(core: Core, agents: AgentTree): Extension {
  const { threads } = core.store
  const forRoot = rootOperations(core, agents).map(operation => toolOf(core, agents, operation))
  const forChild = childOperations(agents).map(operation => toolOf(core, agents, operation))
  return {
    // A sub-agent has its set whatever the settings say. For a root, the settings are read from
    // the store each time, so a change to delegation counts from the next time the tools are asked
    // for.
    tools: ({ thread }) => {
      if (!thread.isRoot) return forChild
      return threads.read(thread.id).settings.delegation ? forRoot : []
    },
    // The `||` turns both a false condition and an empty hint into undefined, so a sub-agent or a
    // root without delegation gets no instructions from here.
    instructions: ({ thread }) => (thread.isRoot && threads.read(thread.id).settings.delegation?.hint) || undefined,
  }
}

function rootOperations({ store }: Core, agents: AgentTree): Operation[] {
  // Accepts the thread id, the full agent path or the bare task name: `survey` finds the child
  // whose path is the root path followed by `/survey`. The search covers the direct children of
  // this root alone, so an agent of another root is reported as not existing.
  function findChild(root: StoredThread, name: string): StoredThread {
    const child = store.threads
      .childrenOf(root.id)
      .find(({ id, agentPath }) => name === id || name === agentPath || `${rootPath}/${name}` === agentPath)
    if (!child) throw new Error(`There is no agent ${name}.`)
    return child
  }

  // Asks for each state at the moment of the call, so it has to be called after a wait and not
  // before it.
  const overview = (children: StoredThread[]) =>
    children.map(child => ({ agent: child.agentPath, threadId: child.id, status: agents.stateOf(child).status }))

  return [
    {
      name: 'spawn_agent',
      shownAs: 'spawnAgent',
      description:
        'Starts a sub-agent in the same folder, with your model and permissions. It sees nothing of this conversation but your message. Its final answer reaches you as a note.',
      properties: {
        task_name: described('A stable name of lower-case ASCII letters, digits and "_".'),
        display_name: described("A short name in the user's language."),
        message: described('The whole task: goal, inputs, where to write, and when it is done.'),
      },
      required: ['task_name', 'display_name', 'message'],
      // Returns as soon as there is a child thread and does not wait for its answer. Without a
      // display name the task name is shown. Either value in the result can later serve as a
      // `target`, since findChild takes both.
      run(input, root) {
        const { task_name, display_name, message } = readArguments(spawnSchema, input)
        const child = agents.spawn(root, task_name, display_name ?? task_name, inputOf(message))
        return { result: { threadId: child.id, agent: child.agentPath }, children: [child] }
      },
    },
    {
      name: 'send_message',
      shownAs: 'sendMessage',
      description: 'Gives a sub-agent that is at work further information.',
      properties: { target, message: described('What it should know.') },
      required: ['target', 'message'],
      run(input, root) {
        const { target, message } = readArguments(messageSchema, input)
        const child = findChild(root, target)
        // A falsy answer from steer means that the message was not taken. It becomes an error that
        // names the other tool, so the model can choose again instead of believing that the
        // message arrived.
        if (!agents.steer(child, inputOf(message))) throw new Error(`${target} isn't at work. Use followup_task.`)
        return { result: { status: 'submitted' }, children: [child] }
      },
    },
    {
      name: 'followup_task',
      shownAs: 'followupTask',
      description:
        'Gives a sub-agent its next task, which it begins as soon as it is free. It remembers its earlier work.',
      properties: { target, message: described('The task.') },
      required: ['target', 'message'],
      run(input, root) {
        const { target, message } = readArguments(messageSchema, input)
        const child = findChild(root, target)
        // The status is passed on as AgentTree gives it, because it decides there whether the task
        // starts now or waits.
        return { result: { status: agents.followUp(child, inputOf(message)) }, children: [child] }
      },
    },
    {
      ...waiting('Waits until a sub-agent ends or sends a message, or the user writes. What came follows as a note.'),
      // The item names the children that were running when the wait began, while the result covers
      // all of them, with states read after the wait. A child that ended meanwhile therefore
      // appears in both, with its new state.
      async run(input, root, signal) {
        const timeoutMs = timeoutOf(input)
        const all = store.threads.childrenOf(root.id)
        const working = all.filter(child => store.turns.running(child.id))
        // With no child running, the `&&` stops at once and timedOut is false, so the model isn't
        // held up waiting for nobody. Otherwise the outcome of waitForMail is inverted: mail
        // within the time gives false, none gives true.
        const timedOut = working.length > 0 && !(await agents.waitForMail(root.id, timeoutMs, signal))
        return { result: { timedOut, agents: overview(all) }, children: working }
      },
    },
    {
      name: 'list_agents',
      shownAs: 'listAgents',
      description: 'Lists your sub-agents and what state each is in.',
      properties: {},
      required: [],
      run(_input, root) {
        const children = store.threads.childrenOf(root.id)
        return { result: { agents: overview(children) }, children }
      },
    },
    {
      name: 'interrupt_agent',
      shownAs: 'interruptAgent',
      description: "Stops a sub-agent's present task and those that wait.",
      properties: { target },
      required: ['target'],
      async run(input, root) {
        const child = findChild(root, readArguments(targetSchema, input).target)
        // Awaited, so that 'stopped' is not reported before the interrupt is through and runShown
        // reads the child's state after it.
        await agents.interrupt(child.id)
        return { result: { status: 'stopped' }, children: [child] }
      },
    },
  ]
}

/**
 * A sub-agent has one possible recipient, so its message takes no target. The lists of children
 * stay empty, and the items therefore name no receivers.
 */
function childOperations(agents: AgentTree): Operation[] {
  return [
    {
      name: 'send_message',
      shownAs: 'sendMessage',
      description:
        'You are a sub-agent: only your parent talks to the user. This sends it a question or an obstacle. Your final answer reaches it without this.',
      properties: { message: described('What your parent should know or decide.') },
      required: ['message'],
      run(input, child) {
        agents.tellParent(child, readArguments(v.object({ message: text }), input).message)
        return { result: { status: 'submitted' }, children: [] }
      },
    },
    {
      ...waiting('Waits for a message from your parent.'),
      // Waits on the child's own id, where the root's version waits on the root's. There is no
      // check for running agents first, so this can last the whole timeout.
      async run(input, child, signal) {
        return { result: { timedOut: !(await agents.waitForMail(child.id, timeoutOf(input), signal)) }, children: [] }
      },
    },
  ]
}

/**
 * Both sets describe their wait alike, with the same limits that timeoutOf and waitSchema apply.
 * The caller supplies `run`.
 */
function waiting(description: string): Omit<Operation, 'run'> {
  const timeout_ms = { type: 'integer', minimum: waitMs.least, maximum: waitMs.most, default: waitMs.default }
  return { name: 'wait', shownAs: 'wait', description, properties: { timeout_ms }, required: [] }
}

/**
 * Raises short waits to the minimum instead of refusing them: 2000 becomes 10000, 45000 stays as
 * it is, and 4000000 has already failed in the schema.
 */
const timeoutOf = (input: unknown) => Math.max(readArguments(waitSchema, input).timeout_ms, waitMs.least)

const inputOf = (message: string): InputPart[] => [{ type: 'text', text: message, text_elements: [] }]

function toolOf(core: Core, agents: AgentTree, operation: Operation): Tool {
  const { name, description, properties, required } = operation
  return {
    name,
    namespace,
    description,
    parameters: { type: 'object', properties, required },
    // The model gets just the operation's result, as JSON. An error is not turned into text here
    // but leaves through the rejected promise.
    run: async (input, context) => ({ text: JSON.stringify(await runShown(core, agents, operation, input, context)) }),
  }
}

async function runShown(
  { store }: Core,
  agents: AgentTree,
  operation: Operation,
  input: unknown,
  context: ToolContext,
) {
  const caller = store.threads.read(context.thread.id)
  // The item starts before the operation checks its arguments, so a malformed call is shown too.
  // That is why the prompt is picked out by hand here, with null when there is no message text.
  const item = context.startItem('collabAgentToolCall', {
    tool: operation.shownAs,
    prompt: isRecord(input) && typeof input.message === 'string' ? input.message : null,
    arguments: input,
    result: null,
    senderThreadId: caller.id,
    receiverThreadIds: [],
    agentsStates: {},
    model: context.model.id,
    reasoningEffort: caller.settings.effort,
  })
  try {
    const { result, children } = await operation.run(input, caller, context.signal)
    // An operation may return normally although the turn was aborted while it ran. Throwing here
    // keeps such a call from being marked as completed.
    context.signal.throwIfAborted()
    // Read after the operation, so the item shows what it brought about. The keys of this record
    // also serve as the list of receivers.
    const agentsStates = Object.fromEntries(children.map(child => [child.id, agents.stateOf(child)]))
    item.complete('completed', { result, receiverThreadIds: Object.keys(agentsStates), agentsStates })
    return result
  } catch (error) {
    // After an abort the error says nothing about the operation, so it is left out of the item. In
    // both cases the item is not completed here and the error travels on.
    if (!context.signal.aborted) item.update({ result: { error: messageOf(error) } })
    throw error
  }
}
