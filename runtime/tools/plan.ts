/*
 * Gives the model a tool that replaces its plan as a whole. A call's input is checked first, then
 * appended to the conversation under the turn's key, and only then sent to the client, so a plan
 * that breaks a rule of the schema reaches neither.
 */
import * as v from 'valibot'
import type { Core } from '../core.ts'
import type { Extension } from '../extension.ts'
import { readArguments } from './arguments.ts'
import type { Tool } from './tool.ts'

const statuses = ['pending', 'in_progress', 'completed'] as const

/** The client marks a plan beyond these bounds as invalid. */
const planSchema = v.object({
  explanation: v.nullish(v.pipe(v.string(), v.maxLength(4000))),
  plan: v.pipe(
    v.array(
      v.object({ step: v.pipe(v.string(), v.trim(), v.nonEmpty(), v.maxLength(2000)), status: v.picklist(statuses) }),
    ),
    v.maxLength(100),
    v.check(
      steps => steps.filter(step => step.status === 'in_progress').length <= 1,
      'Only one step may be in_progress',
    ),
  ),
})

export function planTool({ config, store, connection }: Core): Extension {
  // What differs from call to call comes in through the context of `run`, so one object serves all
  // threads.
  const tool: Tool = {
    name: 'update_plan',
    description:
      'Shows the user your plan for a task of several steps. Send the whole plan each time, with at most one step in_progress, and keep it current as you work.',
    parameters: {
      type: 'object',
      properties: {
        explanation: { type: 'string', description: 'Why the plan changed, if it did.' },
        plan: {
          type: 'array',
          items: {
            type: 'object',
            properties: { step: { type: 'string' }, status: { type: 'string', enum: statuses } },
            required: ['step', 'status'],
          },
        },
      },
      required: ['plan'],
    },
    async run(input, { thread, turnId }) {
      // The default turns a missing explanation into null, so the notification carries the field
      // either way.
      const { plan, explanation = null } = readArguments(planSchema, input)
      const key = { threadId: thread.id, turnId }
      store.conversations.append(key, [{ type: 'plan', steps: plan }])
      connection.notify('turn/plan/updated', { ...key, plan, explanation })
      return { text: 'The plan is updated.' }
    },
  }
  // The setting is read at each call of `tools`, not once when the extension is built.
  return { tools: () => (config.offersPlan ? [tool] : []) }
}
