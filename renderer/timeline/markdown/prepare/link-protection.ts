import { Placeholders } from './placeholders.ts'

const referenceDefinition = /^[ \t]{0,3}\[[^\]\n]+\]:.*$/gm
const bareAddress = /(?:https?:\/\/|file:\/\/\/)[^\s<>]+/g

/** Rewrites the text with every link's destination held aside: pipes and dashes mean nothing in an address. */
export function protectMarkdownLinks(text: string, rewrite: (text: string) => string): string {
  const links = new Placeholders('vir-link', text)
  const masked = holdDestinations(text, links).replace(referenceDefinition, links.hold).replace(bareAddress, links.hold)
  return links.restore(rewrite(masked))
}

function holdDestinations(text: string, links: Placeholders): string {
  let masked = ''
  let position = 0
  for (let start = text.indexOf(']('); start >= 0; start = text.indexOf('](', position)) {
    const end = endOfDestination(text, start + 2)
    masked += text.slice(position, start) + links.hold(text.slice(start, end))
    position = end
  }
  return masked + text.slice(position)
}

/** After the parenthesis that closes it, or else at the end of the line. */
function endOfDestination(text: string, start: number): number {
  let depth = 1
  let inAngles = false
  let position = start
  while (depth > 0 && position < text.length && text[position] !== '\n') {
    const character = text[position++]
    if (character === '\\' && text[position] !== '\n') position++
    else if (character === '<' || character === '>') inAngles = character === '<'
    else if (character === '(' && !inAngles) depth++
    else if (character === ')' && !inAngles) depth--
  }
  return position
}
