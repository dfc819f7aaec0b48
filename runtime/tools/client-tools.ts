/*
 * Makes tools whose work is done by the client. Each call becomes an item in the thread and a
 * request to the client under that item's id; the answer is checked, recorded with the item and
 * passed on as text and images. A failure reported in a readable answer is still a returned
 * result, while a refusal or an unreadable answer is thrown on, after the item was closed as
 * failed.
 */
import * as v from 'valibot'
import { type ActiveFlag, dynamicToolResultSchema } from '../../common/runtime/index.ts'
import { messageOf } from '../../lib/pure/text/message-of.ts'
import type { Core } from '../core.ts'
import type { Extension } from '../extension.ts'
import { asksForSecret } from '../store/secret-answers.ts'
import type { ClientTool } from '../store/threads.ts'
import { questionTools } from './questions.ts'
import type { Tool, ToolContext, ToolOutput } from './tool.ts'

/** The tools that the client carries out: those a thread was started with, and the questions to the user. */
export function clientTools({ config, store }: Core): Extension {
  return {
    // Questions are for root threads only and mark the thread as waiting; the client's own tools
    // carry no such flag.
    tools: ({ thread }) => [
      ...(config.offersQuestions && thread.isRoot ? questionTools.map(tool => toolOf(tool, 'waitingOnUserInput')) : []),
      ...store.threads.toolsOf(thread.id).map(tool => toolOf(tool)),
    ],
  }
}

function toolOf(definition: ClientTool, waitingOn?: ActiveFlag): Tool {
  const { name, namespace, description, inputSchema, deferLoading } = definition
  return {
    name,
    namespace,
    description,
    parameters: inputSchema,
    deferred: deferLoading,
    run: (input, context) => callClient(definition, input, context, waitingOn),
  }
}

async function callClient(
  { name, namespace }: ClientTool,
  input: unknown,
  context: ToolContext,
  waitingOn: ActiveFlag | undefined,
): Promise<ToolOutput> {
  const call = { tool: name, namespace: namespace?.name, arguments: input }
  // Started before the request because its id serves as callId.
  const item = context.startItem('dynamicToolCall', { ...call, contentItems: null, success: null })
  try {
    const answer = await context.ask('item/tool/call', { callId: item.id, ...call }, waitingOn)
    if (!v.is(dynamicToolResultSchema, answer)) throw new Error("The tool's answer could not be read.")
    const { success, contentItems } = answer
    item.complete(success ? 'completed' : 'failed', { success, contentItems })
    return {
      text: contentItems.flatMap(content => (content.type === 'inputText' ? content.text : [])).join('\n'),
      images: contentItems.flatMap(content => (content.type === 'inputImage' ? content.imageUrl : [])),
      // The client bounds its results itself, and they are JSON, which a cut would spoil.
      whole: true,
      secret: asksForSecret(input),
    }
  } catch (error) {
    // After an abort the item isn't completed here, but the error still goes on to the caller.
    if (!context.signal.aborted) {
      item.complete('failed', { success: false, contentItems: [{ type: 'inputText', text: messageOf(error) }] })
    }
    throw error
  }
}
