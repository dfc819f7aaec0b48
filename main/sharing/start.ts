/*
 * Wires sharing and answer feedback into the desktop. Both services read a conversation through a
 * `view` callback, and that callback decides whether it comes from the session open here or from a
 * cloud computer. Requests from the window arrive on two channels and go straight to the service's
 * `action`.
 */
import type { AccountServices } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { ProjectFiles } from '../files/index.ts'
import type { DraftStore, SessionManager } from '../sessions/index.ts'
import { AnswerFeedbackService } from './feedback/answer-feedback-service.ts'
import { ShareService } from './share-service.ts'
import { readCloudAnswerSource } from './sources/cloud-answer-source.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'clock' | 'shutdown' | 'registerHandler'>,
    Pick<AccountServices, 'account' | 'businessRequests'> {
  drafts: DraftStore
  sessionManager: SessionManager
  projectFiles: ProjectFiles
  deviceIdentity: { read(): Promise<{ id: string }> }
  buildInfo: { version: string }
}

export function startSharing(dependencies: StartDependencies): void {
  const { shell, shutdown, registerHandler, businessRequests, sessionManager, deviceIdentity, buildInfo } = dependencies
  const openSession = () => sessionManager.action({ kind: 'snapshot' })
  const shares = new ShareService({
    ...dependencies,
    view(answer, cloud) {
      if (cloud) return readCloudAnswerSource(businessRequests, cloud, { withImages: true, answer })
      // One answer is read from the same snapshot that feedback uses; a share that names no answer
      // takes the manager's separate sharing snapshot.
      return answer ? openSession() : sessionManager.sharingSnapshot()
    },
    inspect: (sessionId, itemId) => sessionManager.inspectImage({ sessionId, itemId }),
    askWhereToSave: name => shell.dialogs.showSaveDialog({ title: '保存分享文件', defaultPath: name }),
  })
  const feedback = new AnswerFeedbackService({
    ...dependencies,
    // Feedback passes no options to the cloud source, whereas a share names its answer and asks
    // for the images too.
    view: cloud => (cloud ? readCloudAnswerSource(businessRequests, cloud) : openSession()),
    readDeviceId: async () => (await deviceIdentity.read()).id,
    version: buildInfo.version,
  })
  shutdown.add('shares', () => shares.flush())
  registerHandler('vrd:share', request => shares.action(request))
  registerHandler('vrd:answer-feedback', request => feedback.action(request))
}
