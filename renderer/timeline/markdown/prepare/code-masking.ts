import { Placeholders } from './placeholders.ts'

type Rewrite = (text: string) => string

// Only a fence as long as the opening one closes a block. The bound keeps the search for it linear.
export const fencedBlock = /(`{3,8})[\s\S]*?(?:\1|$)|(?<=(?:^|\n) {0,3})(~{3,8})[\s\S]*?(?:\n {0,3}\2|$)/g
export const codeSpan = /`[^`\n]+`/g

/** Rewrites the text outside code with `rewrite`, and each span or block of code with `rewriteCode`. */
export function withCodeMasked(text: string, rewrite: Rewrite, rewriteCode?: Rewrite): string {
  const code = new Placeholders('vir-code', text)
  const masked = text.replace(fencedBlock, code.hold).replace(codeSpan, code.hold)
  return code.restore(rewrite(masked), rewriteCode)
}
