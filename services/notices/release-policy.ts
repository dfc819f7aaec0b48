/*
 * Stores the rules on which versions may run, and answers for one version whether it is allowed,
 * warned or blocked. Setting rules adds a row, and the row with the highest revision is the one
 * that counts. An answer carries an expiry and a hash over its content with sorted keys, so that a
 * reader can work out the same hash.
 */
import semver from 'semver'
import { hourMs, isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { sha256 } from '../store/tokens.ts'

interface Rules {
  /** Older versions are blocked. */
  min_supported_version: string
  /** Older versions are warned. */
  target_version: string
  reason: string
}

/**
 * The empty target isn't a valid version, so nothing is ever below it and no one is warned.
 */
const noRules: Rules = { min_supported_version: '0.0.0', target_version: '', reason: '' }
const lifetimeMs = hourMs

export const releasePolicyTables = 'CREATE TABLE release_rules (revision INTEGER PRIMARY KEY, rules TEXT NOT NULL)'

/** Which versions of the application may still be used. */
export class ReleasePolicy {
  constructor(private readonly dependencies: RecordDependencies) {}

  /** Replaces the rules; `set({})` allows every version again. */
  set(rules: Partial<Rules>): void {
    this.dependencies.database.run('INSERT INTO release_rules (rules) VALUES (?)', JSON.stringify(rules))
    this.dependencies.wakeups.wakeAll()
  }

  current(): Rules & { policy_revision: number } {
    const sql = 'SELECT revision, rules FROM release_rules ORDER BY revision DESC LIMIT 1'
    // Before any rules are set this gives revision 0 and the defaults.
    const { revision = 0, rules = '{}' } =
      this.dependencies.database.find<{ revision: number; rules: string }>(sql) ?? {}
    // Fields missing from the latest row fall back to `noRules`, not to the row before it.
    return { ...noRules, ...JSON.parse(rules), policy_revision: revision }
  }

  answerFor(version: string, channel: string) {
    const rules = this.current()
    const state = stateOf(version, rules)
    const latest_version = rules.target_version
    const policy = { ...rules, state, update_required: state === 'blocked', latest_version, manifest_channel: channel }
    const answer = { policy, expires_at: isoTime(this.dependencies.now() + lifetimeMs) }
    // The hash is taken before it is added, so a reader must leave `policy_hash` out to check it.
    // It covers `expires_at` too, and so differs between answers given at different times.
    return { ...answer, policy_hash: sha256(canonicalJson(answer)) }
  }
}

function stateOf(version: string, { min_supported_version, target_version }: Rules) {
  // A version or bound that can't be parsed is never below, which leads to `allowed`.
  const isBelow = (bound: string) => semver.valid(version) && semver.valid(bound) && semver.lt(version, bound)
  // Blocking is tried first: 0.1.0 under a minimum of 0.1.1 and a target of 0.2.0 is blocked, not
  // just warned.
  if (isBelow(min_supported_version)) return 'blocked'
  return isBelow(target_version) ? 'warning' : 'allowed'
}

function canonicalJson(value: object): string {
  // The replacer meets nested objects as well, so keys are sorted at every depth, while arrays
  // keep their order.
  return JSON.stringify(value, (_key, member: unknown) => {
    if (typeof member !== 'object' || member === null || Array.isArray(member)) return member
    return Object.fromEntries(Object.entries(member).sort(([one], [other]) => (one < other ? -1 : 1)))
  })
}
