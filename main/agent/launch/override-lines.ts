export interface RuntimeLaunchConfig {
  /** `key=<TOML value>`, each passed with `-c`. A later line for a key replaces an earlier one. */
  config: string[]
  env: Record<string, string>
}

export type OverrideValue = string | number | boolean | readonly string[] | Overrides

/** An undefined member is left out. */
export interface Overrides {
  readonly [key: string]: OverrideValue | undefined
}

export function overrideLines(overrides: Overrides): string[] {
  return Object.entries(overrides).flatMap(([key, value]) => (value === undefined ? [] : `${key}=${tomlOf(value)}`))
}

function tomlOf(value: OverrideValue): string {
  if (typeof value === 'object' && !Array.isArray(value)) return `{${overrideLines(value as Overrides).join()}}`
  // The one character that JSON leaves as it is and TOML forbids.
  return JSON.stringify(value).replaceAll('\x7f', '\\u007f')
}

export function joinLaunchConfigs(...parts: Partial<RuntimeLaunchConfig>[]): RuntimeLaunchConfig {
  return {
    config: parts.flatMap(part => part.config ?? []),
    env: Object.assign({}, ...parts.map(part => part.env)),
  }
}
