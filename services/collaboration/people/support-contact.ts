import type { Accounts } from '../../account/accounts.ts'
import type { Avatars } from '../../avatars/avatars.ts'
import { newSecret } from '../../store/tokens.ts'
import type { Conversations, Member } from '../conversations/conversations.ts'
import type { Messages } from '../messages/messages.ts'
import type { Friendship, Friendships } from './friendships.ts'

/** Not a number, so nobody can register it, sign in with it or send it a friend request. */
const phone = 'support'
const fixedAnswer = '已收到你的反馈，谢谢。这是本地服务的自动回复，消息没有离开这台电脑。'

interface SupportContactDependencies {
  accounts: Accounts
  avatars: Avatars
  conversations: Conversations
  friendships: Friendships
  messages: Messages
}

/** The person behind "问题反馈", played by the services. */
export class SupportContact {
  constructor(private readonly dependencies: SupportContactDependencies) {}

  /** Contact and friendship are made when they are first asked for, and the friendship again after it was ended. */
  friendshipOf(accountId: number): Friendship {
    const contactId = this.dependencies.accounts.findByPhone(phone)?.id ?? this.create()
    return this.dependencies.friendships.begin(accountId, contactId, 'feedback')
  }

  /** Does nothing unless the member has written to the contact. */
  answer({ conversation }: Member): void {
    const { accounts, conversations, messages } = this.dependencies
    const contact = accounts.findByPhone(phone)
    const member = contact && conversations.findMember(conversation.id, contact.id)
    if (member) messages.send(member, { text: fixedAnswer })
  }

  private create(): number {
    const { accounts, avatars } = this.dependencies
    const { id } = accounts.create({ phone, password: newSecret(), nickname: 'Virelo 支持' })
    avatars.choose(id, 'lab-v1-01')
    return id
  }
}
