/*
 * Puts the settings form above the about section; the account revision and `busy` concern only the
 * form.
 */
import { AboutPage } from './about-page.tsx'
import { AppSettingsForm } from './app-settings-form.tsx'
import './settings.css'

export function Configuration({ revision, version, busy }: { revision: number; version: string; busy: boolean }) {
  return (
    <>
      <AppSettingsForm revision={revision} busy={busy} />
      <AboutPage version={version} />
    </>
  )
}
