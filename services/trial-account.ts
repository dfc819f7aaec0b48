import type { Account } from './account/accounts.ts'
import { enrol } from './account/enrolment.ts'
import type { BackOffice } from './back-office.ts'
import type { Ground } from './ground.ts'
import { dayMs, hourMs, minuteMs } from './store/durations.ts'
import { newSecret } from './store/tokens.ts'

const trialPhone = '13800000000'
const colleaguePhone = '13800000099'
export const usualTrialPassword = 'virelo-trial'

/** The account that is there from the start. It is made once; what its user changes afterwards stays. */
export function ensureTrialAccount(ground: Ground, office: BackOffice, password: string): Account {
  return office.accounts.findByPhone(trialPhone) ?? ground.database.transaction(() => create(ground, office, password))
}

function create({ now }: Ground, office: BackOffice, password: string): Account {
  const trial = enrol(office, { phone: trialPhone, password, nickname: '林晓', avatarId: 'lab-v1-03', tier: 'pro' })
  office.memberships.charge(trial.id, 9_500_000, now() - 2 * dayMs)
  office.memberships.charge(trial.id, 1_200_000, now() - hourMs)
  addColleague(office, trial, now() - dayMs)
  office.announcements.publish({
    presentation: 'inbox_only',
    title: '欢迎试用 Virelo',
    summary: '你正在使用运行在这台电脑上的本地服务。',
    content_markdown: '账号、公告和模型都由这台电脑上的本地服务提供。短信验证码显示在服务的控制台和开发者页面上。',
  })
  return trial
}

function addColleague(office: BackOffice, trial: Account, talkedAt: number): void {
  const { conversations } = office
  const colleague = enrol(office, {
    phone: colleaguePhone,
    password: newSecret(),
    nickname: '周远',
    avatarId: 'lab-v1-08',
  })
  const talk = conversations.openDirect(trial.id, colleague.id)
  conversations.send(talk, colleague.id, '生长曲线测完了，OD600 的表放在项目文件夹里。', talkedAt)
  conversations.send(talk, trial.id, '收到，我先画张图看看。', talkedAt + 3 * minuteMs)
  conversations.markRead(talk, trial.id)
}
