/*
 * Hosts the group message composer with its real sending functions. `send` routes each unit by
 * kind to the matching call, and errors reported by the composer appear in a notice above it.
 * Choosing another group changes the target, the draft key and the mention source together, while
 * the two buttons drive the composer through its ref.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import { CollaborationComposer } from '../../renderer/collaboration/composer/collaboration-composer.tsx'
import type { CollaborationComposerHandle } from '../../renderer/collaboration/composer/composer-contract.ts'
import type { UnitSender } from '../../renderer/collaboration/composer/sending/send-unit.ts'
import { CollaborationApi } from '../../renderer/collaboration/service/collaboration-api.ts'
import { sendComposedMessage } from '../../renderer/collaboration/service/send-composed-message.ts'
import { Button, Notice, Segmented } from '../../renderer/ui/index.ts'

/**
 * Created once at module level, so the query cache outlives rerenders of the page.
 */
const queries = new QueryClient()
const groups = [
  { value: 'group_liver', label: '肝脏代谢组' },
  { value: 'group_fish', label: '斑马鱼成像群' },
]
const quoted = { messageId: 'message_1', author: '周晴', summary: '高脂组的 CIDEC 蛋白也上来了，和你的转录组对得上。' }

/** The gallery has no service, so a send shows how a failure looks. */
export function MessageComposerPage() {
  const [id, setId] = useState('group_liver')
  const [error, setError] = useState('')
  // Lets the buttons call `setReply` and `restoreText` directly. It is null until the composer has
  // mounted, hence the optional calls.
  const composer = useRef<CollaborationComposerHandle>(null)

  const send: UnitSender = (unit, key, save) => {
    // A composition is handed over whole and is the only kind that uses `save`. Returning here
    // also narrows the type, so the next check separates files from text.
    if (unit.kind === 'composition') return sendComposedMessage({ kind: 'group', id }, unit, key, save)
    // Shared by file and text units. `key` comes from the composer and is passed through
    // unchanged, and the revision is the one stored in the unit, not one looked up at sending
    // time.
    const options = { key, revision: unit.accountRevision, replyTo: unit.replyTo }
    if (unit.kind !== 'text') return CollaborationApi.uploadResearchGroupFile(id, unit.file, options)
    const { body, mentionedPrincipalIds } = unit
    return CollaborationApi.sendResearchGroupMessage(id, body, { ...options, mentionedPrincipalIds })
  }

  // `draftKey` and `mentionGroupId` both derive from `id`, so `group_liver` uses the key
  // `group-group_liver` and each group has its own. An empty error string hides the notice.
  return (
    <QueryClientProvider client={queries}>
      <div className="gallery-row">
        <Segmented value={id} options={groups} onChange={setId} />
        <Button onClick={() => composer.current?.setReply(quoted)}>引用一条消息</Button>
        <Button onClick={() => composer.current?.restoreText('撤回的话\n第二行')}>重新编辑</Button>
      </div>
      <div style={{ display: 'grid', alignContent: 'end', height: 'calc(100vh - 180px)' }}>
        {error && <Notice role="alert">{error}</Notice>}
        <CollaborationComposer
          ref={composer}
          draftKey={`group-${id}`}
          mentionGroupId={id}
          placeholder="发送群消息"
          allowOrdinaryFiles
          onSendUnit={send}
          onError={setError}
        />
      </div>
    </QueryClientProvider>
  )
}
