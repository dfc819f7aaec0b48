/*
 * Fills an account with sample shares from a made-up colleague by calling the sharing and
 * messaging services themselves. A share goes through three steps: a snapshot is created, a
 * delivery of it to the friendship is created, and the delivery is published as a card. The last
 * share first needs a conversation with a third account, whose messages are merged into a snapshot
 * before that snapshot is delivered.
 */
import { type ColleagueDependencies, ensureColleague } from '../account/sample-colleague.ts'
import type { Messenger } from '../collaboration/messenger.ts'
import { textFile } from '../collaboration/samples/sample-files.ts'
import { chen } from '../collaboration/samples/samples.ts'
import type { Database } from '../store/database.ts'
import type { Permission } from './deliveries/deliveries.ts'
import { answerWithPicture, growthFolder, paperWithPdf, shortAnswer } from './sample-contents.ts'
import type { Sharing } from './sharing.ts'
import type { Content } from './snapshots/content.ts'
import type { SnapshotKind } from './snapshots/snapshots.ts'

interface SampleDependencies extends ColleagueDependencies {
  messenger: Messenger
  sharing: Sharing
  database: Database
  now(): number
}

const forFiles: Permission[] = ['download', 'forward', 'save_copy']

/** From the colleague: an expired share, an answer, a folder, a paper, and merged messages with a share inside. */
export function addSharingSamples(dependencies: SampleDependencies, accountId: number): void {
  const { sharing, database, now } = dependencies
  const { snapshots, artifacts } = sharing
  const zhouId = ensureColleague(dependencies).id
  // The colleague both owns the snapshot and sends it; what varies is the content and the
  // permissions, where an empty list grants none of them.
  function share(kind: SnapshotKind, title: string, note: string, content: Partial<Content>, allowed: Permission[]) {
    return deliver(dependencies, zhouId, accountId, snapshots.create(zhouId, { kind, title, note, content }), allowed)
  }
  const { deliveryId } = share('agent_text', '预实验的浓度', '', shortAnswer, [])
  // A share that has expired can't be published, so this one ends afterwards.
  database.run('UPDATE share_deliveries SET expires_at = ? WHERE id = ?', now() - 1, deliveryId)
  share('agent_record', '敲除株鉴定', '阳性克隆我先送测序了。', answerWithPicture(artifacts), ['forward'])
  share('local_files', '生长曲线', '原始数据和胶图都在里面。', growthFolder(artifacts), forFiles)
  share('library_objects', 'OxyR senses peroxide within a minute', '', paperWithPdf(artifacts), forFiles)
  deliver(dependencies, zhouId, accountId, mergedMessages(dependencies, zhouId), ['download', 'forward'])
}

/**
 * Returns the ids of the messages that publishing made, which a later merge can name. `begin` runs
 * again for a pair that already has a friendship, so it has to accept that.
 */
function deliver(
  { messenger, sharing: { deliveries } }: SampleDependencies,
  senderId: number,
  friendId: number,
  snapshotId: string,
  permissions: Permission[],
) {
  const recipientId = messenger.friendships.begin(senderId, friendId).id
  const deliveryId = deliveries.create(senderId, { snapshotId, recipientId, permissions, expiresAt: null })
  const messageIds = deliveries.publish(senderId, deliveryId, 'card').map(({ message_id }) => message_id)
  return { deliveryId, messageIds }
}

/** The colleague's talk with a third person, merged as the application would do it. Returns the snapshot's id. */
function mergedMessages(dependencies: SampleDependencies, zhouId: number): string {
  const { conversations, friendships, messages, attachments } = dependencies.messenger
  const { snapshots, artifacts, forwardSources, mergedRecords } = dependencies.sharing
  const chenId = ensureColleague(dependencies, chen).id
  const zhou = conversations.openDirect(friendships.begin(zhouId, chenId))
  // The same conversation from the other member's side, so that the question goes out as one
  // person and the file as the other.
  const other = conversations.requireMember(zhou.conversation.id, chenId)
  const primers = textFile('引物.csv', 'name,sequence\nkatG-F,ATGAGCACGTCAGACGATATC\nkatG-R,TTACAGCAGGTCGAAACGGTC\n')
  const content = growthFolder(artifacts)
  const folder = snapshots.create(chenId, { kind: 'local_files', title: '第一次重复', note: '', content })
  // The elements are evaluated in order, so the ids follow the talk: question, primers, then the
  // card of the folder.
  const message_ids = [
    messages.send(zhou, { text: '回补实验的引物和上次的数据能发我一份吗？' }),
    messages.send(other, { file: attachments.store(other, primers) }),
    ...deliver(dependencies, chenId, zhouId, folder, forFiles).messageIds,
  ]
  const { revision } = forwardSources.sourceJson(zhou, message_ids)
  const id = mergedRecords.begin(zhou, { message_ids, revision, title: '周远和陈思的聊天记录', note: '' })
  // One step a message, with the index counted from 0, before the snapshot is delivered.
  for (const index of message_ids.keys()) mergedRecords.step(zhouId, id, index)
  return id
}
