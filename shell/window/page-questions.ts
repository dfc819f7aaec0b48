import type { PageServer } from '../pages/page-server.ts'
import { agreedStatus, questionPath } from '../wire/link.ts'
import type { WindowHolder } from './window-holder.ts'

/** The page's `alert` and `confirm` arrive as requests, and wait for the user's choice. */
export function servePageQuestions(server: PageServer, holder: WindowHolder): void {
  server.serveOwn(questionPath, async ({ url, signal }) => {
    const query = new URL(url).searchParams
    const type = query.get('type') === 'alert' ? 'alert' : 'confirm'
    const agreed = await holder.window?.page?.ask({ type, message: query.get('message') ?? '', signal })
    return { status: agreed ? agreedStatus : 200 }
  })
}
