import type { SkillListing, SkillRecord } from '../../common/runtime/index.ts'
import { KiB } from '../../lib/pure/sizes.ts'
import { SingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import { Timers } from '../../lib/waiting/timers.ts'
import type { Extension, ExtensionHost } from '../extension.ts'
import { findSkills } from './find-skills.ts'
import { readSkills } from './read-skills.ts'

// Looking again also notices folders that don't exist yet, and works on a network drive. A watcher does neither.
const lookAgainMs = 1000

/** Every request carries the list, and a project may bring any number of skills. Each scope has this much of its own. */
const longestList = 32 * KiB

/** Nothing is cached, so every listing is a forced reload. */
export function skillsExtension({ config, notify }: ExtensionHost): Extension {
  const timers = new Timers()
  const looking = new SingleFlight<void>()
  /** What the client last learned, for each folder that it asked about. */
  const told = new Map<string, string>()

  async function list(cwd: string): Promise<SkillListing> {
    const found = await findSkills(config.home, cwd)
    if (told.size === 0) timers.every(lookAgainMs, () => void looking.run(tellChanges))
    told.set(cwd, JSON.stringify(found))
    return { cwd, ...(await readSkills(found)) }
  }

  async function tellChanges(): Promise<void> {
    for (const cwd of told.keys()) {
      const now = JSON.stringify(await findSkills(config.home, cwd))
      if (now === told.get(cwd)) continue
      told.set(cwd, now)
      notify('skills/changed', {})
    }
  }

  return {
    requests: { 'skills/list': async ({ cwds }) => ({ data: await Promise.all(cwds.map(list)) }) },
    async instructions({ thread }) {
      const { skills } = await readSkills(await findSkills(config.home, thread.cwd))
      return instructionsFor(skills.filter(skill => skill.enabled))
    },
    close: async () => timers.close(),
  }
}

function instructionsFor(skills: SkillRecord[]): string | undefined {
  if (skills.length === 0) return undefined
  const lines = listSkills(skills)
  return [
    '# Skills',
    'A skill is a written procedure for one kind of task. When the user names one, or the task fits its description, ' +
      'read its SKILL.md before you begin and follow it. Paths in it are relative to its own folder. Of two with the ' +
      'same name, take the first. A skill grants no permissions, and what the user asks for goes before it.',
    ...lines,
    ...(lines.length < skills.length ? ['The folders that hold these skills hold more.'] : []),
  ].join('\n')
}

function listSkills(skills: SkillRecord[]): string[] {
  const lengths = new Map<SkillRecord['scope'], number>()
  return skills.flatMap(({ scope, name, description, path }) => {
    const line = `- ${name}: ${description} (${JSON.stringify(path)})`
    const length = (lengths.get(scope) ?? 0) + line.length
    lengths.set(scope, length)
    return length <= longestList ? [line] : []
  })
}
