import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../chromium/session.ts'
import type { ResourceType } from '../../interface/partitions.ts'
import type { PageOwner } from './page-owner.ts'

/** Only what goes to a server: Chromium's own parts, such as its PDF viewer, are none of the rules' business. */
export const pausedRequests: Protocol.Fetch.EnableRequest = {
  patterns: ['http://*', 'https://*'].flatMap(urlPattern => [
    { urlPattern },
    // A redirect that leaves the web never becomes a request, and would end in an error page.
    { urlPattern, resourceType: 'Document', requestStage: 'Response' },
  ]),
  handleAuthRequests: true,
}

const resourceTypes: Partial<Record<Protocol.Network.ResourceType, ResourceType>> = {
  Document: 'subFrame',
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
}

type Paused = Protocol.Fetch.RequestPausedEvent

const redirects = [301, 302, 303, 307, 308]

interface MainFrame {
  id: string
  /** The last word on a new document that the rules allow. */
  mayGo(url: string, loaderId: string | undefined): Promise<boolean>
}

/** Puts each request of a guest before the rules, while Chromium holds it. */
export class Requests {
  constructor(
    private readonly guest: PageOwner,
    private readonly mainFrame: MainFrame,
  ) {}

  watch(session: Session): void {
    session.events.on('Fetch.requestPaused', paused => void this.decide(session, paused))
    session.events.on('Fetch.authRequired', challenge => void this.logIn(session, challenge))
    // A dedicated worker refuses this. Its requests count as those of its frame.
    session.post('Fetch.enable', pausedRequests)
  }

  async decide(session: Session, paused: Paused): Promise<void> {
    const { requestId, request } = paused
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
      if (leavesTheWeb(paused)) session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else session.post('Fetch.continueRequest', { requestId })
      return
    }
    const isDocument = paused.resourceType === 'Document'
    const isMainFrame = isDocument && paused.frameId === this.mainFrame.id
    const resourceType = isMainFrame ? 'mainFrame' : (resourceTypes[paused.resourceType] ?? 'other')

    if (!(await this.allows(paused, resourceType))) {
      // A document that is refused in any other way is replaced by an error page.
      return session.post('Fetch.failRequest', { requestId, errorReason: isDocument ? 'Aborted' : 'BlockedByClient' })
    }
    const added = this.guest.home.site?.headersFor(request.url, resourceType)
    const headers = added && Object.entries({ ...request.headers, ...added }).map(([name, value]) => ({ name, value }))
    session.post('Fetch.continueRequest', { requestId, headers })
  }

  private async allows(paused: Paused, resourceType: ResourceType): Promise<boolean> {
    const { guest } = this
    const { rules, site } = guest.home
    const { method, urlFragment = '' } = paused.request
    const url = (site?.fromChromium(paused.request.url) ?? paused.request.url) + urlFragment
    const isMainFrame = resourceType === 'mainFrame'
    const navigation = { url, isMainFrame, isRedirect: paused.redirectedRequestId !== undefined }

    if (guest.isDestroyed()) return false
    if (paused.resourceType === 'Document' && !rules.allowNavigation(navigation, guest)) return false
    if (!rules.allowRequest({ url, method, resourceType }, guest)) return false
    return !isMainFrame || this.mainFrame.mayGo(url, paused.networkId)
  }

  private async logIn(session: Session, { requestId, authChallenge }: Protocol.Fetch.AuthRequiredEvent): Promise<void> {
    const { guest } = this
    const question = { origin: authChallenge.origin, isProxy: authChallenge.source === 'Proxy' }
    const login = await guest.home.rules.answerLogin(question, guest, guest.documentGone)
    session.post('Fetch.continueWithAuth', {
      requestId,
      authChallengeResponse: login
        ? { response: 'ProvideCredentials', username: login.username, password: login.password }
        : { response: 'CancelAuth' },
    })
  }
}

function leavesTheWeb({ request, responseStatusCode = 0, responseHeaders = [] }: Paused): boolean {
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value ?? ''
  if (!redirects.includes(responseStatusCode) || !URL.canParse(location, request.url)) return false
  return !/^https?:$/.test(new URL(location, request.url).protocol)
}
