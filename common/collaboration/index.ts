export * from './avatars.ts'
export { type ConversationFilter, changeFeedEffect } from './change-feed-effect.ts'
export {
  type ConversationViewIndex,
  collaborationViewBytesLimit,
  forgetRecalledMessages,
  isConversationViewIndex,
  type MessageMetadata,
} from './conversation-view-index.ts'
