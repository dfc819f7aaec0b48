export { gatedRequests, pushes, type Sends, ungatedRequests } from './contract.ts'
export type {
  AnswerOf,
  AnswersOf,
  AskOf,
  AskOfKind,
  ComposedMethods,
  DeclaredAnswerOf,
  DesktopApi,
  GatedChannel,
  KindChannel,
  KindOf,
  PushChannel,
  PushValues,
  ReplyOf,
  RequestChannel,
} from './desktop-api.ts'
export type { ByKind } from './entries.ts'
export type { BridgeFailure, BridgeResult } from './result.ts'
