/*
 * Puts together the sign-in page, which also serves for registering. One `SignInStore` is shared
 * by the fields, the consent, the status box and the buttons, and its state decides which of them
 * are drawn. Submitting the form goes to `store.submit()`. When the store then offers a choice of
 * avatar, the picker opens over a page whose form is hidden.
 */
import { useOwnedStore, useStore, windowNavigation } from '../../base/index.ts'
import { toggleInterfaceLanguage, useMessages } from '../../i18n/index.ts'
import { Button } from '../../ui/index.ts'
import { AvatarPicker } from '../avatar/avatar-picker.tsx'
import { saveAvatarChoice } from '../avatar/save-avatar-choice.ts'
import { AccountForm } from '../forms/account-form.tsx'
import { Entrance } from '../forms/entrance.tsx'
import { AgreementConsent } from './agreement-consent.tsx'
import { SignInFields } from './sign-in-fields.tsx'
import { SignInStatusBox } from './sign-in-status-box.tsx'
import { SignInStore } from './sign-in-store.ts'
import './sign-in.css'

export function SignInCard() {
  const { translate, language } = useMessages('auth')
  const store = useOwnedStore(() => new SignInStore(window.desktop, windowNavigation.router))
  const state = useStore(store)
  const { busy, pending, avatarChoice } = state
  const registering = state.mode === 'registration'
  // The fields, the consent and the switch of mode go together: they are hidden while something is
  // pending or an avatar is being chosen. The submit button stays throughout, but is disabled
  // during the avatar choice, when there is nothing left to submit.
  const showsForm = !pending && !avatarChoice
  const title = translate(registering ? 'createAccountTitle' : 'welcomeTitle')

  // The avatar is saved with the revision that came with the choice, which ties it to the account
  // it was offered for. Closing the picker calls `leaveAvatarChoice`, so the choice can be
  // skipped.
  return (
    <Entrance
      picture={{ src: '/brand/virelo-logo.png', alt: 'Virelo Logo', size: 48 }}
      brand={translate('brand')}
      heading={<Hero />}
      tagline={translate('heroDesc')}
      lang={language}
    >
      <header>
        <h2>{title}</h2>
        <small>{translate('subtitle')}</small>
      </header>
      <LanguageButton />
      <AccountForm aria-label={title} busy={busy} onSubmit={() => store.submit()}>
        {showsForm && <SignInFields store={store} />}
        {showsForm && <AgreementConsent store={store} />}
        <Button type="submit" variant="primary" loading={busy} disabled={avatarChoice !== undefined}>
          {translate(busy ? 'pleaseWait' : registering ? 'registerNow' : 'login')}
        </Button>
        {/* Below the button, which would else move away from under the pointer. */}
        <SignInStatusBox store={store} />
        {showsForm && (
          <Button variant="ghost" className="vrd-sign-in-mode" disabled={busy} onClick={() => store.switchMode()}>
            {translate(registering ? 'goLogin' : 'goRegister')}
          </Button>
        )}
      </AccountForm>
      {avatarChoice && (
        <AvatarPicker
          title="选择头像"
          description="账号已创建，选一个喜欢的头像，也可以稍后在账户设置中更换。"
          cancelLabel="先用系统头像"
          onConfirm={choice => saveAvatarChoice(choice, avatarChoice.revision)}
          onClose={() => store.leaveAvatarChoice()}
        />
      )}
    </Entrance>
  )
}

/**
 * The blank and the line break both stand between the first two parts, so either can separate
 * them.
 */
function Hero() {
  const { translate, language } = useMessages('auth')
  return (
    <>
      {translate('heroTitleLine1')}
      {/* A narrow window drops the line break, and English then needs its blank. */}
      {language === 'en-US' && ' '}
      <br />
      {translate('heroTitleLine2')} <span>{translate('heroHighlight')}</span>
    </>
  )
}

function LanguageButton() {
  const { translate, language } = useMessages('auth')
  // Names the language to switch to, and is part of the message keys. With `zh-CN` it is
  // `English`, which gives `language.ariaToEnglish` for the label and `language.switchToEnglish`
  // for the text. Both keys must exist for each of the two names.
  const other = language === 'zh-CN' ? 'English' : 'Chinese'
  const label = translate(`language.ariaTo${other}`)
  return (
    <Button
      variant="ghost"
      size="sm"
      className="vrd-sign-in-language"
      title={label}
      aria-label={label}
      onClick={toggleInterfaceLanguage}
    >
      {translate(`language.switchTo${other}`)}
    </Button>
  )
}
