/*
 * Shows the name of the session that a copy came from, as a button while the desktop still finds
 * that session and as plain text otherwise. The lookup asks the desktop once when it starts and
 * again on a click, and the line is drawn from its `found`. Opening goes through the session
 * operations, so outside their provider the line stays plain text as well.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ForkSource, SessionRow, WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { Button } from '../../ui/index.ts'
import { askDesktop } from '../ask-desktop.ts'
import { Store, useOwnedStore, useStore } from '../store/index.ts'
import { copyExplanation } from './session-operations.ts'
import { useSessionOperations } from './session-operations-provider.tsx'
import './sessions.css'

interface ForkSourceLinkProps {
  revision: number
  /** Of the copy. */
  id: string
  source: ForkSource
}

/** Names the session that this one was copied from, and leads there while it exists. */
export function ForkSourceLink(props: ForkSourceLinkProps) {
  // The lookup's request is fixed when it is built, so a change of revision, copy or project must
  // mount a new line. A changed name alone keeps the lookup and just redraws the text.
  return <SourceLine key={JSON.stringify([props.revision, props.id, props.source.projectId])} {...props} />
}

function SourceLine({ revision, id, source: { projectId, name } }: ForkSourceLinkProps) {
  const operations = useSessionOperations()
  const lookup = useOwnedStore(
    () => new SourceLookup(window.desktop, { kind: 'sessionSource', revision, projectId, id }),
  )
  const { found } = useStore(lookup)
  async function open() {
    const current = await lookup.find()
    // The wait may outlast this line; once its lookup has ended, a late answer must not move the
    // user.
    if (current && !lookup.ended) operations?.open(projectId, current)
  }

  const text = <span>复制自：{name}</span>
  return (
    <p className="vrd-fork-source" title={copyExplanation}>
      {found && operations ? (
        <Button variant="ghost" size="sm" onClick={open}>
          {text}
        </Button>
      ) : (
        text
      )}
    </p>
  )
}

class SourceLookup extends Store<{ found?: SessionRow }> {
  constructor(
    private readonly desktop: DesktopApi,
    private readonly request: WorkbenchRequestOf<'sessionSource'>,
  ) {
    super({})
  }

  protected override async onStart(): Promise<void> {
    await this.find()
  }

  /** Asked again before it is opened: it may have been archived, restored or deleted meanwhile. */
  async find(): Promise<SessionRow | undefined> {
    const result = await askDesktop(() => this.desktop.workbench(this.request))
    // An answer without a session clears `found`, which turns the button back into text. A failed
    // request leaves the last answer standing.
    if (result.ok) this.set({ found: result.value.sourceSession })
    return this.state.found
  }
}
