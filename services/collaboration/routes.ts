/*
 * Joins the messenger's routes into one flat list. The bootstrap route is defined here, and each
 * other area contributes its own through a builder that gets the same dependencies object. A new
 * area's routes are served through this list once its builder is spread into it.
 */
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { base } from './addresses.ts'
import { bootstrapJson } from './bootstrap.ts'
import { groupRoutes } from './conversations/group-routes.ts'
import { conversationRoutes } from './conversations/routes.ts'
import { fileRoutes } from './files/routes.ts'
import { commentRoutes } from './messages/comment-routes.ts'
import { messageRoutes } from './messages/routes.ts'
import { sendingRoutes } from './messages/sending-routes.ts'
import { collaborationAvatarRoutes } from './people/avatar-routes.ts'
import { peopleRoutes } from './people/routes.ts'
import { type MessengerRouteDependencies, signedIn, untraced } from './route-dependencies.ts'
import { searchRoutes } from './search/routes.ts'
import { stickerRoutes } from './stickers/routes.ts'

export function collaborationRoutes(dependencies: MessengerRouteDependencies): Route[] {
  // In the bootstrap route `untraced` must be spread after `signedIn`, whose result says `traced:
  // true`. The later value wins, so the other order would demand tracing again.
  return [
    route(`GET ${base}/bootstrap`, { ...signedIn(dependencies), ...untraced }, ({ caller, request }) =>
      json(bootstrapJson(dependencies, caller.accountId, request.id)),
    ),
    ...peopleRoutes(dependencies),
    ...collaborationAvatarRoutes(dependencies),
    ...conversationRoutes(dependencies),
    ...groupRoutes(dependencies),
    ...messageRoutes(dependencies),
    ...sendingRoutes(dependencies),
    ...commentRoutes(dependencies),
    ...fileRoutes(dependencies),
    ...searchRoutes(dependencies),
    ...stickerRoutes(dependencies),
  ]
}
