/*
 * Shows the switch for running on credit, with state and saving left to a CloudUsageStore that
 * this component owns. Nothing is rendered until billing or an error is there.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { InlineError, Section, SettingRow, Switch } from '../../ui/index.ts'
import { CloudUsageStore } from './cloud-usage-store.ts'

const label = '额度不足时允许预支 1 小时'

export function CloudUsageSettings({ revision }: { revision: number }) {
  const store = useOwnedStore(() => new CloudUsageStore(revision))
  const { billing, saving, error } = useStore(store)
  // A trial has no switch, but an error still shows the section, then without the row.
  const isOffered = billing && billing.mode !== 'trial'
  if (!isOffered && !error) return null
  return (
    <Section heading="云电脑用量">
      {isOffered ? (
        <SettingRow label={label} error={error}>
          <Switch
            aria-label={label}
            checked={billing.allow_advance}
            disabled={saving}
            onCheckedChange={on => store.allowAdvance(on)}
          />
        </SettingRow>
      ) : (
        <InlineError>{error}</InlineError>
      )}
    </Section>
  )
}
