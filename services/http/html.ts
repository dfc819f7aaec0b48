/**
 * Turns `&`, `<`, `>` and `"` into numeric references: `<` becomes `&#60;`.
 */
export function escaped(text: string): string {
  return text.replaceAll(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)
}
