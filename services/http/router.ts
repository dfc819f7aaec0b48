import type { RoutedRequest } from './call.ts'
import { HttpRefusal } from './http-refusal.ts'
import type { Operations } from './operations.ts'
import type { Reply } from './reply.ts'
import type { Route } from './route.ts'

interface Entry {
  method: string
  pattern: RegExp
  route: Route
}

const loopbackNames = ['127.0.0.1', 'localhost']

const segmentForms: Record<string, string> = { ':': '[\\w-]+', '%': '[\\w:%-]+', '*': '\\w[\\w.-]*' }

/** `:name` stands for an id, `%name` for one that may hold escapes, `*name` for a file name, which may hold dots. */
function patternOf(path: string): RegExp {
  const literal = path.replaceAll('.', '\\.')
  const groups = literal.replaceAll(/([:%*])(\w+)/g, (_, mark, name) => `(?<${name}>${segmentForms[mark]})`)
  return new RegExp(`^${groups}$`)
}

/** Matches paths letter by letter: no trailing slash is forgiven, nothing is decoded, nothing is redirected. */
export class Router {
  private readonly entries: Entry[]

  constructor(
    routes: Route[],
    private readonly operations: Operations,
  ) {
    this.entries = routes.map(route => {
      const [method = '', path = ''] = route.address.split(' ')
      return { method, route, pattern: patternOf(path) }
    })
  }

  async serve(request: Omit<RoutedRequest, 'params'>): Promise<Reply> {
    const { route, pattern } = this.entryFor(request)
    return route.serve({ ...request, params: { ...pattern.exec(request.path)?.groups } }, this.operations)
  }

  private entriesOn(host = ''): Entry[] {
    const name = host.replace(/:\d+$/, '')
    const hostName = loopbackNames.includes(name) ? undefined : name
    const entries = this.entries.filter(({ route }) => route.hostName === hostName)
    // Without this, any web page could reach the server by pointing a name of its own at 127.0.0.1.
    if (entries.length === 0) throw new HttpRefusal(421, 'HOST_UNKNOWN', 'Host must be 127.0.0.1 or localhost')
    return entries
  }

  private entryFor({ method, path, headers }: Omit<RoutedRequest, 'params'>): Entry {
    const onPath = this.entriesOn(headers.host).filter(({ pattern }) => pattern.test(path))
    const entry = onPath.find(candidate => candidate.method === method)
    if (entry) return entry
    if (onPath.length === 0) throw new HttpRefusal(404, 'ROUTE_NOT_FOUND', `The local services have no route ${path}`)
    const allow = onPath.map(candidate => candidate.method).join(', ')
    throw new HttpRefusal(405, 'METHOD_NOT_ALLOWED', `${path} takes ${allow}`, { headers: { allow } })
  }
}
