import type { Extension, ExtensionHost } from './extension.ts'

/** Their tools and instructions reach the model in this order. Making one must cost nothing: the handshake waits. */
export function createExtensions(_host: ExtensionHost): Extension[] {
  return []
}
