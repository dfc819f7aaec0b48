/*
 * Connects the computing environment to the rest of the application: leases for the agent, a note
 * of running work, closing at shutdown, and a handler for the user's actions. Installations run in
 * the background, so the handler answers with the status of the moment and later changes appear in
 * the status.
 */
import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { type ComponentStatus, isBusyPhase } from '../../../common/components/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import type { Dialogs } from '../../../shell/index.ts'
import type { AgentHost } from '../../agent/index.ts'
import type { BuildInfo } from '../../core/index.ts'
import { type StartDependencies, trustOf } from '../start-dependencies.ts'
import { readEnvelope } from './science-downloads.ts'
import { ScienceEnvironment } from './science-environment.ts'

export async function startScienceEnvironment(
  dependencies: StartDependencies & { buildInfo: BuildInfo; agentHost: AgentHost },
) {
  const { shell, paths, account, buildInfo, agentHost, shutdown, runningWork, registerHandler } = dependencies
  const science = new ScienceEnvironment({
    root: join(paths.userData, 'environments'),
    tools: { unpacker: join(paths.code, 'workers/pixi-unpack.js'), folder: join(paths.resources, 'science') },
    appVersion: buildInfo.version,
    trust: trustOf(dependencies),
  })
  // Awaited before anything below can reach the environment, so a stale lock is gone before the
  // first installation.
  await science.initialize()
  agentHost.scienceAcquire = () => science.acquire()
  runningWork.add('science-install', () => isBusyPhase(science.state))
  shutdown.add('science-environment', () => science.close())

  registerHandler('vrd:science', async action => {
    await account.requireLocalSession({ allowCached: true })
    if (action === 'cancel') return science.cancel()
    if (action === 'cleanup') return science.cleanup()
    if (action === 'import') return importEnvironment(science, shell.dialogs)
    // Not awaited, as it may take many minutes. Nothing is lost by that, because `install` reports
    // failures as a status. A call during a running preparation starts no second one.
    if (action === 'install' || action === 'repair') void science.install({ repair: action === 'repair' })
    else if (action !== 'status') throw invalidInput('无效的计算环境操作。')
    return science.state
  })
}

async function importEnvironment(science: ScienceEnvironment, dialogs: Dialogs): Promise<ComponentStatus> {
  const choose = async (title: string, name: string, extension: string) =>
    (await dialogs.showOpenDialog({ kind: 'file', title, filters: [{ name, extensions: [extension] }] }))[0]
  const manifest = await choose('选择计算环境签名清单', '计算环境清单', 'json')
  if (!manifest) return science.state
  // Read before the second dialog, so an unreadable manifest fails before the user has to choose a
  // large file.
  const envelope = await readEnvelope(createReadStream(manifest))
  const payload = await choose('选择配套计算环境包', '计算环境包', 'tar')
  // Closing either dialog without a choice starts nothing and leaves the status as it is.
  if (payload) void science.install({ imported: { envelope, payload } })
  return science.state
}
