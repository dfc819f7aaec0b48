/*
 * Leads one thread through approvals, a question, a patch, an interrupted command, a killed
 * runtime, recovery with a sub-agent, and a fork. Each stage scripts the model's answers before it
 * starts its turn, and the stages depend on their order, since they share one thread and one
 * script. `killInMidAnswer` returns the id of the turn it left open, which `recoverAndDelegate`
 * needs on a second runtime. The result holds that second client and the two threads, original and
 * copy.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type { RuntimeClient } from './runtime-client.ts'
import { call, hang, say, type TestModel, textDelta, toolNamesOf } from './test-model.ts'
import { delegationConfig, TestThread } from './test-thread.ts'

interface Workplace {
  folder: string
  model: TestModel
  startRuntime(): Promise<RuntimeClient>
}

const patch = '*** Begin Patch\n*** Add File: report.md\n+Two sequences.\n*** End Patch'
const options = ['short', 'long'].map(id => ({ id, label: id }))
const question = {
  purpose: 'decision',
  questions: [{ id: 'length', title: 'How long?', options, recommendedOptionId: 'short' }],
}

/** One task from its first command to a copy. `longCommand` must print something and then go on until it is stopped. */
export async function walkWholeTask({ folder, model, startRuntime }: Workplace, longCommand: string) {
  await writeFile(join(folder, 'genes.fasta'), '>a\nACGT\n>b\nTTGA\n')
  const thread = await TestThread.start(await startRuntime(), { cwd: folder, config: delegationConfig(1) })
  await writeReport(thread, model)
  await interruptCommand(thread, model, longCommand)
  const turnId = await killInMidAnswer(thread, model)
  const resumed = await thread.resumeIn(await startRuntime())
  await recoverAndDelegate(resumed, model, turnId)
  const { client } = resumed
  const copy = await client.request('thread/fork', { threadId: thread.id, operationId: 'copy', excludeTurns: true })
  const threads: RuntimeThread[] = [await resumed.read(), copy.thread]
  return { client, threads }
}

async function writeReport(thread: TestThread, model: TestModel): Promise<void> {
  // Six answers for one turn: each tool result sends the runtime back to the model, until the
  // closing message ends the turn.
  model.script(
    call('run_command', { command: 'grep -c ">" genes.fasta' }),
    call('run_command', { command: 'touch refused', outside_sandbox: true }),
    call('run_command', { command: 'touch granted', outside_sandbox: true }),
    call('request_user_input', question),
    call('apply_patch', { patch }),
    say('The report is in report.md.'),
  )
  await thread.send('Count the sequences and write a report')
  // The order follows the script: `touch refused` is declined, then `touch granted` accepted.
  for (const decision of ['decline', 'accept']) {
    const approval = await thread.client.nextRequest('item/commandExecution/requestApproval')
    approval.answer({ decision })
  }
  const asked = await thread.client.nextRequest('item/tool/call')
  asked.answer({ success: true, contentItems: [{ type: 'inputText', text: 'short' }] })
  await thread.end()
}

async function interruptCommand(thread: TestThread, model: TestModel, command: string): Promise<void> {
  model.script(call('run_command', { command, wait_ms: 60_000 }))
  const turnId = await thread.send('Run the long analysis')
  // Output proves that the command is running, so the interrupt hits the command and not the time
  // before it.
  await thread.client.next('item/commandExecution/outputDelta', delta => delta.turnId === turnId)
  await thread.client.request('turn/interrupt', { threadId: thread.id, turnId })
  await thread.end()
}

async function killInMidAnswer(thread: TestThread, model: TestModel): Promise<string> {
  // The delta shows that the answer has begun, and `hang` keeps it from finishing before the kill.
  model.script([textDelta('I will delegate'), hang])
  const turnId = await thread.send('Have a sub-agent check it')
  await thread.client.next('item/agentMessage/delta', delta => delta.turnId === turnId)
  await thread.client.kill()
  return turnId
}

async function recoverAndDelegate(thread: TestThread, model: TestModel, turnId: string): Promise<void> {
  const task = { task_name: 'check', display_name: 'Check', message: 'Check report.md' }
  model.script([call('spawn_agent', task, 'collaboration'), call('wait', {}, 'collaboration')])
  // The thread and its sub-agent may ask in either order, so the answer goes by the tools on offer
  // and not by a place in the script: whoever can spawn agents says `Checked.`, the other `It is
  // right.`
  model.otherwise = request =>
    say(toolNamesOf(request).includes('collaboration.spawn_agent') ? 'Checked.' : 'It is right.')
  await thread.client.request('turn/recover', { threadId: thread.id, turnId, generation: 1, action: 'resume' })
  await thread.end()
}
