/*
 * Sends an avatar choice to the service with the given revision: a built-in one as its id, an
 * upload as a form with a file.
 */
import { DesktopRequestClient } from '../../base/index.ts'

export type AvatarChoice = { kind: 'builtin'; id: string } | { kind: 'upload'; blob: Blob }

/** Returns the fields of the profile that changed. */
export function saveAvatarChoice(choice: AvatarChoice, revision: number): Promise<unknown> {
  if (choice.kind === 'builtin') {
    return DesktopRequestClient.post('/auth/avatar-selection', { avatar_id: choice.id }, { revision })
  }
  const form = new FormData()
  // The type is fixed, which fits the JPEG that `cutAvatar` makes.
  form.append('file', new File([choice.blob], 'avatar.jpg', { type: 'image/jpeg' }))
  return DesktopRequestClient.post('/auth/upload-avatar', form, { revision })
}
