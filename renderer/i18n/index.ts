export type { Language } from './language.ts'
export type { MessageKey, Translate } from './namespaces.ts'
export {
  interfaceLanguage,
  toggleInterfaceLanguage,
  useMessages,
} from './use-messages.ts'
