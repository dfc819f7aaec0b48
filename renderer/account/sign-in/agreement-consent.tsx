/*
 * Draws the checkbox for agreeing to the two legal documents, with a button in the sentence for
 * reading each. The consent itself lives in the `SignInStore`, while which document is open is
 * known only here. The viewer is loaded when a document is first opened.
 */
import { lazy, Suspense, useId, useState } from 'react'
import type { LegalDocumentKey } from '../../../common/account/index.ts'
import { useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Checkbox } from '../../ui/index.ts'
import type { SignInStore } from './sign-in-store.ts'

// It brings the Markdown parser, which signing in shouldn't wait for.
const AgreementViewer = lazy(async () => ({ default: (await import('./agreement-viewer.tsx')).AgreementViewer }))

export function AgreementConsent({ store }: { store: SignInStore }) {
  const { translate, language } = useMessages('auth')
  const { consent, busy, mode, versions } = useStore(store)
  const [openDocument, setOpenDocument] = useState<LegalDocumentKey>()
  const id = useId()
  // The visible label covers only the first words, because the titles are buttons. The checkbox
  // therefore gets the whole sentence as its name.
  const sentence = (['agreePrefix', 'userAgreement', 'agreeAnd', 'privacyPolicy'] as const).map(key => translate(key))
  // In Chinese this is `false`, which React draws as nothing.
  const blank = language === 'en-US' && ' '

  // When registering, the box stays disabled until `versions` is there, so nobody agrees to
  // documents whose versions aren't known.
  return (
    <div className="vrd-sign-in-consent">
      <Checkbox
        id={id}
        aria-label={sentence.join(' ')}
        checked={consent}
        disabled={busy || (mode === 'registration' && !versions)}
        onCheckedChange={checked => store.edit({ consent: checked })}
      />
      <small>
        <label htmlFor={id}>{translate('agreePrefix')}</label>
        {blank}
        <button type="button" onClick={() => setOpenDocument('user-service')}>
          {translate('userAgreement')}
        </button>
        {blank}
        {translate('agreeAnd')}
        {blank}
        <button type="button" onClick={() => setOpenDocument('privacy')}>
          {translate('privacyPolicy')}
        </button>
      </small>
      {openDocument && (
        <Suspense>
          <AgreementViewer key={openDocument} documentKey={openDocument} onClose={() => setOpenDocument(undefined)} />
        </Suspense>
      )}
    </div>
  )
}
