/*
 * Draws the signed-in user's account settings: version, profile, password, sign-out and whichever
 * dialog is open. One `AccountPanelStore`, made here, holds the open dialog, the running action
 * and the messages; the panel passes it to the sections and text dialogs, which call it to change
 * that state. Profile data does not travel through the store: the components that need it read the
 * user profile query themselves. `locked` merges the page's own action with the store's, so that
 * buttons on either side wait for both.
 */
import { useQueryClient } from '@tanstack/react-query'
import { isAvatarId } from '../../../common/account/index.ts'
import {
  membershipDisplayName,
  shownNickname,
  useOwnAvatar,
  useOwnedStore,
  useStore,
  useUserProfile,
} from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Avatar, Button, Icon, Notice, RetryNotice, Section, SettingRow } from '../../ui/index.ts'
import { AvatarPicker } from '../avatar/avatar-picker.tsx'
import { NicknameDialog, PasswordDialog } from './account-dialogs.tsx'
import { maskPhone, versionLabel } from './account-labels.ts'
import { AccountPanelStore } from './account-panel-store.ts'
import './account-panel.css'

export interface AccountPanelProps {
  /** Every change is sent under it. Another revision needs another `key`. */
  revision: number
  /** Shown until the profile has been read. */
  nickname?: string
  version?: string
  channel?: string
  /** The page runs an action of its own, such as signing out. */
  busy: boolean
  onLogout: () => void
}

export function AccountPanel({ revision, nickname, version, channel, busy, onLogout }: AccountPanelProps) {
  const queries = useQueryClient()
  // The store receives `revision` in its constructor and is handed no later value, which is why a
  // changed revision has to remount the panel.
  const store = useOwnedStore(() => new AccountPanelStore(revision, queries))
  // `error` is left out of this selection because `AccountProblem` reads it from the store itself.
  const { dialog, running, notice } = useStore(store, ({ dialog, running, notice }) => ({ dialog, running, notice }))
  const profile = useUserProfile().data
  // An empty source means there is no picture: the profile section then labels the avatar as the
  // default one, and the picker gets `undefined`.
  const avatarSrc = useOwnAvatar().src
  const locked = busy || running !== undefined

  // The password dialog needs a phone number as a prop, so it is drawn only while the profile has
  // one, and the button that opens it is disabled on the same condition. A builtin avatar is
  // preselected only when `isAvatarId` accepts the profile's id; otherwise the picker starts with
  // no value.
  return (
    <div className="vrd-account-panel">
      <div className="vrd-account-head">
        <small>当前版本 {versionLabel(version, channel)}</small>
        <span role="status">
          {notice && <Icon name="CircleCheck" size={14} />}
          {notice}
        </span>
      </div>
      <AccountProblem store={store} />
      <ProfileSection store={store} locked={locked} nickname={nickname} avatarSrc={avatarSrc} />
      <Section heading="安全与认证">
        <SettingRow label="密码与登录">
          <Button disabled={locked || !profile?.phone} onClick={() => store.openDialog('password')}>
            修改密码
          </Button>
        </SettingRow>
        <SettingRow label="登录状态">
          <Button disabled={locked} onClick={() => onLogout()}>
            退出登录
          </Button>
        </SettingRow>
      </Section>

      {dialog === 'name' && <NicknameDialog store={store} locked={locked} />}
      {dialog === 'password' && profile?.phone && (
        <PasswordDialog store={store} locked={locked} phone={profile.phone} />
      )}
      {dialog === 'avatar' && (
        <AvatarPicker
          title="更换头像"
          confirmLabel="保存头像"
          currentSrc={avatarSrc || undefined}
          value={isAvatarId(profile?.avatar_id) ? { kind: 'builtin', id: profile.avatar_id } : undefined}
          onConfirm={choice => store.applyAvatarChoice(choice)}
          onClose={() => store.closeDialog()}
        />
      )}
    </div>
  )
}

/**
 * Shows one problem at most, and a failed action comes before a failed profile read. With both
 * present and no dialog open, the action's error is the one drawn.
 */
function AccountProblem({ store }: { store: AccountPanelStore }) {
  const { dialog, error } = useStore(store)
  const { data, isError, refetch } = useUserProfile()
  // While a dialog is open the action's error is held back here, since the dialogs share the same
  // store. The profile check below still runs, so an unreadable profile is reported even then.
  if (error && !dialog) return <Notice role="alert">{error}</Notice>
  // A profile that is already loaded outranks a later failed refetch. During the first read there
  // is neither data nor an error, so nothing is drawn.
  if (data || !isError) return null
  return (
    <RetryNotice retryLabel="重新加载" onRetry={refetch}>
      账户资料暂时无法读取。
    </RetryNotice>
  )
}

interface ProfileSectionProps {
  store: AccountPanelStore
  locked: boolean
  nickname?: string
  avatarSrc: string
}

/**
 * Editing the nickname waits for the profile, whereas the avatar button depends on `locked` alone.
 * Until the profile arrives, the phone and membership rows show a loading text.
 */
function ProfileSection({ store, locked, nickname, avatarSrc }: ProfileSectionProps) {
  const { translate } = useMessages('shell')
  const profile = useUserProfile().data
  // This one name serves the avatar, the nickname row and the opening text of the nickname dialog,
  // so the dialog starts from what the user sees.
  const name = shownNickname(profile, nickname)
  return (
    <Section heading="个人档案">
      <div className="vrd-setting">
        <span role="img" aria-label={avatarSrc ? '当前头像' : '默认头像'} className="vrd-account-avatar">
          <Avatar name={name} src={avatarSrc} size={64} />
        </span>
        <Button disabled={locked} onClick={() => store.openDialog('avatar')}>
          更换头像
        </Button>
      </div>
      <SettingRow label="用户昵称">
        <div className="vrd-account-nickname">
          <span>{name}</span>
          <Button disabled={locked || !profile} onClick={() => store.openDialog('name', name)}>
            编辑资料
          </Button>
        </div>
      </SettingRow>
      <SettingRow label="绑定手机">
        <span>{profile ? maskPhone(profile.phone) : '正在读取…'}</span>
      </SettingRow>
      <SettingRow label="账户类型">
        <span>{profile ? membershipDisplayName(profile, translate) : '正在读取…'}</span>
      </SettingRow>
    </Section>
  )
}
