/*
 * Binds one catalogue of messages, made when the module loads, to React. A component that uses the
 * hook subscribes to the language, so a toggle redraws it with a new `translate`.
 */
import { useMemo, useSyncExternalStore } from 'react'
import type { Language } from './language.ts'
import { MessageCatalogue } from './message-catalogue.ts'
import type { Namespace, Translate } from './namespaces.ts'

// A window has one language.
const catalogue = new MessageCatalogue(globalThis.localStorage)

/**
 * Handed out detached from the catalogue, so `language` must work without its `this`.
 */
export const interfaceLanguage = catalogue.language

export function toggleInterfaceLanguage(): void {
  catalogue.setLanguage(interfaceLanguage() === 'zh-CN' ? 'en-US' : 'zh-CN')
}

export function useMessages<Name extends Namespace>(
  namespace: Name,
): { translate: Translate<Name>; language: Language } {
  const language = useSyncExternalStore(catalogue.subscribe, catalogue.language, catalogue.language)
  const translate = useMemo<Translate<Name>>(() => catalogue.translator(namespace, language), [namespace, language])
  return { translate, language }
}
