/*
 * Draws the user search that the permissions dialog and the folder sharing use. Typing goes to a
 * UserSearchStore of its own, and a chosen match is reported by ID through onChoose. What happens
 * with the user is up to the caller.
 */
import type { ComponentProps } from 'react'
import type { DriveAclCandidate } from '../../../common/drive/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Input } from '../../ui/index.ts'
import type { DriveApi } from '../nodes/drive-api.ts'
import { UserSearchStore } from './user-search-store.ts'

interface UserSearchProps extends ComponentProps<'input'> {
  api: DriveApi
  limit: number
  onChoose: (userId: number) => void
}

/** A field that finds users by nickname or phone number, with the matches below it. */
export function UserSearch({ api, limit, onChoose, ...input }: UserSearchProps) {
  const store = useOwnedStore(() => new UserSearchStore(api, limit))
  const { text, candidates } = useStore(store)

  // Searching for an empty text clears the field and the matches, ready for the next user.
  function choose({ user_id }: DriveAclCandidate) {
    onChoose(user_id)
    void store.search('')
  }

  // The caller's props come last and so win over the ones set here. The matches are plain buttons
  // because the field may stand in a form, which choosing a user mustn't submit.
  return (
    <>
      <Input
        placeholder="输入昵称或手机号"
        value={text}
        onChange={event => store.search(event.target.value)}
        {...input}
      />
      {candidates.length > 0 && (
        <div role="listbox" className="vrd-drive-candidates" aria-label="用户搜索结果">
          {candidates.map(candidate => (
            <button
              key={candidate.user_id}
              type="button"
              role="option"
              aria-selected={false}
              className="vrd-menu-item"
              disabled={input.disabled}
              onClick={() => choose(candidate)}
            >
              {candidate.name}（用户 {candidate.user_id}）
            </button>
          ))}
        </div>
      )}
    </>
  )
}
