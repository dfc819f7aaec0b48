/*
 * Builds the sequence preview host, answers its channel and has it cleared at shutdown. The host
 * is returned so that other services can share it.
 */
import { join } from 'node:path'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { SequencePreviewHost } from './sequence-preview-host.ts'

interface StartDependencies extends Pick<DesktopCore, 'paths' | 'registerHandler' | 'shutdown'> {
  account: AccountClient
}

export function startSequencePreviews({ paths, account, registerHandler, shutdown }: StartDependencies) {
  const sequencePreviews = new SequencePreviewHost({
    workerPath: join(paths.code, 'workers/sequence-preview-worker.js'),
    // Read at each call, so the host sees the present revision.
    generation: () => account.state().revision,
  })
  registerHandler('vrd:sequence-preview', async request => {
    // If this rejects, the host never sees the request.
    await account.requireLocalSession({ allowCached: true })
    return sequencePreviews.action(request)
  })
  shutdown.add('sequence-previews', () => sequencePreviews.clear())
  return { sequencePreviews }
}
