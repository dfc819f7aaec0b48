import type { BackOffice } from '../back-office.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { DEFAULT_MODEL_ID, scriptedModels } from './directory.ts'

export function modelRoutes({ sessions, memberships }: BackOffice): Route[] {
  return [
    route('GET /api/model/v1/models', { caller: sessions.required }, ({ caller }) => {
      memberships.requireTier(caller.accountId)
      return json({
        vrd_models: scriptedModels,
        data: scriptedModels,
        default_model: DEFAULT_MODEL_ID,
        capabilities: {},
      })
    }),
  ]
}
