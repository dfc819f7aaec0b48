export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger'

/** The variant of a button whose caller says it with class names. */
export function variantFromClasses(className: string): ButtonVariant {
  const names = className.split(/\s+/).filter(Boolean)
  const says = (word: string) => names.some(name => name === word || name.endsWith(`-${word}`))
  if (says('primary')) return 'primary'
  if (says('danger')) return 'danger'
  if (names.includes('subtle') || (names.length > 0 && !names.includes('vrd-button'))) return 'ghost'
  return 'secondary'
}
