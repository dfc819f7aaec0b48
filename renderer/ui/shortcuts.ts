export const isMac = (): boolean => navigator.platform.includes('Mac')

/** ⌘ on macOS and Ctrl elsewhere, and not the other one as well. */
export function hasShortcutKey({ metaKey, ctrlKey }: Pick<KeyboardEvent, 'metaKey' | 'ctrlKey'>): boolean {
  return isMac() ? metaKey && !ctrlKey : ctrlKey && !metaKey
}
