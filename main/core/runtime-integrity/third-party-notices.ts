/*
 * Gathers licence texts from the runtime's folder and the application's legal folder into one
 * list, reading them afresh on each call.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as v from 'valibot'
import type { ThirdPartyNotice } from '../../../common/runtime-status.ts'

const componentsSchema = v.array(v.object({ id: v.string(), title: v.string(), text: v.string() }))

/** The runtime's own texts, then the licence of each package that the build has found in the application. */
export async function listThirdPartyNotices(runtimeFolder: string, legalFolder: string): Promise<ThirdPartyNotice[]> {
  const read = async (id: string, title: string, path: string) => ({ id, title, text: await readFile(path, 'utf8') })
  // The results keep the order of this list, whichever read ends first. One unreadable file fails
  // the whole call.
  const [components, ...documents] = await Promise.all([
    readFile(join(legalFolder, 'components.json'), 'utf8'),
    read('runtime-license', 'Virelo Runtime · Apache-2.0', join(runtimeFolder, 'LICENSE')),
    read('runtime-notice', '运行时来源与归属声明', join(runtimeFolder, 'NOTICE')),
    read('modifications', 'Virelo 修改说明', join(legalFolder, 'VIRELO-MODIFICATIONS.md')),
  ])
  // A component without a string for its id, title or text makes the parse throw, so no partial
  // list is returned.
  return [...documents, ...v.parse(componentsSchema, JSON.parse(components))]
}
