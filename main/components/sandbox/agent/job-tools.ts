/*
 * Lets the agent read, cancel and list the artifacts of jobs that the current local project has on
 * record. Each tool first goes through readLinkedJob, which checks the local record, asks the
 * service and saves the status it reports.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import { lookUp } from '../../../../lib/pure/records.ts'
import type { ToolCall } from './tool-call.ts'

interface JobArguments {
  jobId: string
}

/** A job that this local project submitted, as the service has it now. */
export async function readLinkedJob(call: ToolCall, jobId: string) {
  const tracked = lookUp(call.settings.jobs, jobId)
  if (!tracked) throw new DesktopError('SANDBOX_JOB', '此任务未关联到当前本地项目。')
  // The remote project comes from the local record, not from the agent's arguments.
  const address = { projectId: tracked.projectId, jobId }
  const { jobs } = await call.after(call.jobs.query({ kind: 'jobs', projectId: address.projectId }))
  const job = jobs.find(({ id }) => id === jobId)
  if (!job) throw new DesktopError('SANDBOX_JOB', '任务不存在或访问权限已变化。')
  // JobTracker reads this saved status to tell which jobs have ended.
  tracked.status = job.status
  await call.save()
  return { job, tracked, address }
}

export async function getJob(call: ToolCall, { jobId }: JobArguments) {
  const { job } = await readLinkedJob(call, jobId)
  return { ...job, logs: '暂无日志；可查询产物列表中的日志文件。' }
}

export async function cancelJob(call: ToolCall, { jobId }: JobArguments) {
  const { job, address } = await readLinkedJob(call, jobId)
  // The question names the job as the service knows it, and nothing is cancelled before the
  // answer.
  await call.requireApproval([`取消远程任务 ${job.name}`, '已产生的费用以 VL 结算为准。'], '用户未批准取消。')
  await call.after(call.jobs.cancel(address))
  // Confirms the request only; getJob tells whether the job has really stopped.
  return { jobId, cancellationRequested: true }
}

export async function listArtifacts(call: ToolCall, { jobId }: JobArguments) {
  const { address } = await readLinkedJob(call, jobId)
  return call.after(call.jobs.query({ kind: 'detail', ...address }))
}
