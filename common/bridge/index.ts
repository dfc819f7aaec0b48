export { gatedRequests, pushes, type Sends, ungatedRequests } from './contract.ts'
export type {
  AnswerOf,
  AskOf,
  ComposedMethods,
  DesktopApi,
  GatedChannel,
  PushChannel,
  PushValues,
  ReplyOf,
  RequestChannel,
} from './desktop-api.ts'
export type { BridgeFailure, BridgeResult } from './result.ts'
