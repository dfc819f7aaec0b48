import { expect, onTestFinished } from 'vitest'
import { words, X11Connection } from '../systems/linux/x11-connection.ts'
import { eventually } from './waiting.fixture.ts'

const convertSelection = 24

/** What another program on the screen would get from the drag that is under way. */
export async function draggedAddresses(env: NodeJS.ProcessEnv): Promise<string> {
  const x11 = await X11Connection.open(env)
  onTestFinished(() => x11.close())
  const atoms = await Promise.all(['XdndSelection', 'text/uri-list', 'DROPPED'].map(name => x11.atom(name)))
  x11.send(convertSelection, words(x11.rootWindow, ...atoms, 0))
  return eventually(async () => {
    const text = String(await x11.property(x11.rootWindow, 'DROPPED')).replaceAll('\0', '')
    return text || expect.unreachable('The drag offers no address')
  })
}
