/*
 * Applies the rules for making a group, changing its members and handing it over. Callers pass a
 * Member they have already looked up, and its role decides what is allowed. Joining goes through
 * admit and going through dismiss; the remaining members are told once the rows have changed.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import type { Notifications } from '../people/notifications.ts'
import type { Conversations, Member } from './conversations.ts'

/**
 * Counts the owner too: a group of 99 takes one more, a group of 100 refuses.
 */
export const mostMembers = 100

interface GroupsDependencies extends RecordDependencies {
  conversations: Conversations
  notifications: Notifications
}

/** Who joins and leaves a research group. It has one owner at all times. */
export class Groups {
  constructor(private readonly dependencies: GroupsDependencies) {}

  /** Returns the owner. */
  create(ownerId: number, name: string | null, memberIds: number[]): Member {
    const { conversations, noteEffect } = this.dependencies
    const owner = conversations.openGroup(ownerId, name)
    // The set drops repeated ids, because a second row for the same account would break the UNIQUE
    // constraint on members.
    for (const accountId of new Set(memberIds)) this.admit(owner, accountId)
    conversations.tellAll(owner.conversation, 'updated')
    noteEffect({ name: 'group.created', accountId: ownerId })
    return owner
  }

  add(owner: Member, accountId: number): Member {
    const { conversations } = this.dependencies
    requireOwner(owner)
    const members = conversations.membersOf(owner.conversation)
    const known = members.find(member => member.accountId === accountId)
    // Comes before the size check, so adding someone again succeeds even in a full group, and
    // sends no second notification.
    if (known) return known
    if (members.length >= mostMembers) throw new HttpRefusal(409, 'GROUP_FULL', `研究群最多 ${mostMembers} 位成员。`)
    const member = this.admit(owner, accountId)
    conversations.tellAll(owner.conversation, 'updated')
    return member
  }

  /** Does nothing for a member who has gone already. */
  remove(owner: Member, membershipId: string): void {
    requireOwner(owner)
    const member = this.dependencies.conversations.membersOf(owner.conversation).find(({ id }) => id === membershipId)
    if (member) this.dismiss(member, 'permission')
  }

  leave(member: Member): void {
    this.dismiss(member, 'removed')
  }

  transfer(owner: Member, accountId: number | undefined): void {
    const { database, conversations } = this.dependencies
    requireOwner(owner)
    const heir = conversations.membersOf(owner.conversation).find(member => member.accountId === accountId)
    if (!heir) throw new HttpRefusal(404, 'MEMBER_NOT_FOUND', '对方已不在这个研究群中。')
    // One statement demotes the old owner and promotes the heir, so there is never a moment with
    // two owners or none. An owner who names themselves simply stays owner.
    const sql = "UPDATE members SET role = iif(id = ?, 'owner', 'member') WHERE conversation_id = ?"
    database.run(sql, heir.id, owner.conversation.id)
    conversations.tellAll(owner.conversation, 'updated')
  }

  private admit({ conversation }: Member, accountId: number): Member {
    this.dependencies.notifications.add(accountId, 'group_member_added', conversation.id)
    return this.dependencies.conversations.addMember(conversation, accountId)
  }

  private dismiss(member: Member, kind: 'removed' | 'permission'): void {
    // Stops an owner who removes their own membership id as well as one who leaves.
    if (member.role === 'owner') throw new HttpRefusal(409, 'OWNER_CANNOT_LEAVE', '请先转让群主，再退出研究群。')
    // The one who goes is told while the row still exists; tellAll then reads the members afresh
    // and reaches only those who stay.
    this.dependencies.conversations.removeMember(member, kind)
    this.dependencies.conversations.tellAll(member.conversation, 'updated')
  }
}

function requireOwner({ role }: Member): void {
  if (role !== 'owner') throw new HttpRefusal(403, 'OWNER_REQUIRED', '只有群主可以管理成员。')
}
