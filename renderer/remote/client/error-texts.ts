/*
 * Turns the codes of failed cloud operations into sentences for the user. `cloudErrorText` takes a
 * caught failure, reads its code and passes it to `cloudCodeText`, which also serves codes that
 * arrive in a receipt. Project operations have a table and a fallback of their own, because the
 * same code can need other words there, as `CLOUD_RUNTIME_UPGRADE_REQUIRED` does.
 */
import { refusalCode, refusalStatus } from '../../base/index.ts'

/**
 * A map finds only its own entries. In a plain object, a code such as `constructor` would find an
 * inherited member.
 */
const cloudTexts = new Map(
  Object.entries({
    CLOUD_NOT_ENABLED: '云端电脑服务暂未开放。',
    CLOUD_SERVICE_NOT_ACTIVE: '当前账号的云端服务尚未开通或已到期。',
    CLOUD_OFFER_CHANGED: '服务配置已更新，请刷新后重试。',
    CLOUD_QUOTA_INSUFFICIENT: '当前智能体额度不足以启动电脑，请等待额度恢复或使用刷新卡。',
    CLOUD_QUOTA_EXHAUSTED: '智能体额度已用完，电脑将在当前运行许可结束后停止，已保存文件保留。',
    CLOUD_ADVANCE_EXHAUSTED: '本次一小时预支已用完，请等待额度恢复后重新启动。',
    CLOUD_ADVANCE_NEW_COMPUTER_FORBIDDEN: '当前预支周期内不能新增电脑，请先等待额度恢复并抵扣预支。',
    CLOUD_TARIFF_CHANGED: '云电脑额度规则已更新，请重新打开配置并确认。',
    CLOUD_BILLING_CONSENT_REQUIRED: '请先查看并确认云电脑额度规则。',
    CLOUD_BILLING_NOT_AVAILABLE: '当前账号暂未开放云电脑额度计费。',
    CLOUD_BILLING_REVIEW_REQUIRED: '运行用量正在核对，电脑已停止续用。项目文件保留。',
    CLOUD_BILLING_STATE_CHANGED: '额度状态已更新，请刷新后重试。',
    CLOUD_BILLING_AUTHORIZATION_REQUIRED: '正在确认电脑的运行额度，请稍后重试。',
    CLOUD_SHUTDOWN_CHANGED: '关机设置或运行状态已更新，请核对后再保存。',
    CLOUD_SHUTDOWN_TOO_LATE: '电脑已经开始关机，无法再修改本次计划。',
    CLOUD_SHUTDOWN_UNAVAILABLE: '云端电脑暂未连接或尚不支持定时关机，请稍后重试。',
    CLOUD_SHUTDOWN_SUPERSEDED: '此操作已被新的关机设置替换，请核对当前设置。',
    CLOUD_CANCELLED_BEFORE_DISPATCH: '电脑正在停止，未执行这次修改。',
    CLOUD_COMPUTER_LIMIT: '已达到当前服务的电脑数量上限。',
    CLOUD_QUEUE_FULL: '当前等待的任务较多，请稍后重试。',
    CLOUD_COMPUTER_NOT_FOUND: '当前账号找不到这台云端电脑，请重新选择。',
    CLOUD_COMPUTER_UNAVAILABLE: '这台电脑暂时不可用，请查看运行状态。',
    CLOUD_TASK_SUBMISSIONS_UNAVAILABLE: '自动发送服务暂不可用，消息已保留，将继续核对原任务。',
    CLOUD_TASK_SUBMISSION_EXPIRED: '等待云端电脑超过 10 分钟，消息未发送，内容已保留。',
    CLOUD_START_INTERRUPTED: '云端电脑启动中断，消息未发送，内容已保留。',
    CLOUD_COMPUTER_STOP_REQUESTED: '电脑已被停止，本次发送已取消，内容已保留。',
    CLOUD_SESSION_ARCHIVED: '会话已归档，请恢复会话后再发送。',
    CLOUD_SESSION_NOT_FOUND: '会话暂不可用，消息内容已保留。',
    CLOUD_PROJECT_NOT_FOUND: '项目已归档、删除或暂不可访问，消息内容已保留。',
    CLOUD_RUNTIME_UPGRADE_REQUIRED: '这台云端电脑正在等待升级，配置和附件功能暂不可用。',
    CLOUD_ATTACHMENT_SIZE_INVALID: '每个附件最多 20 MiB，每条消息的附件总计最多 40 MiB。',
    CLOUD_ATTACHMENT_EXPIRED: '附件已过期或已经发送，请重新添加。',
    CLOUD_ATTACHMENT_STAGING_LIMIT: '待发送的附件过多，请先处理已有附件。',
    CLOUD_EXECUTION_INTERRUPTED: '云端启动或执行已中断，请先查看电脑状态。',
    CLOUD_COMPUTER_NOT_READY: '请等待电脑启动完成。',
    CLOUD_STOP_NOT_CONFIRMED: '正在确认原运行环境停止，请稍后再启动。',
    CLOUD_IDEMPOTENCY_CONFLICT: '该操作已有记录，请先核对原操作结果。',
  }),
)

/**
 * Not backed by `cloudTexts`: here `CLOUD_QUEUE_FULL` gets the general project sentence.
 */
const projectTexts = new Map(
  Object.entries({
    TOPIC_FILES_CONFLICT: '话题关联已更新，请刷新后重试。',
    TOPIC_ARCHIVED: '话题已归档，请先恢复。',
    PROJECT_REVISION_CONFLICT: '项目已被修改，请刷新后重新编辑。',
    PROJECT_BUSY: '项目中有执行或待处理输入，请先处理。',
    PROJECT_ACTIVE_PLAN: '请先暂停项目关联的智能体计划。',
    PROJECT_PENDING_SUBMISSION: '项目还有等待发送的云端任务，请先处理。',
    PROJECT_OPERATION_PENDING: '项目已有操作待确认，请刷新后重试。',
    PROJECT_ARCHIVED: '项目已归档，请先恢复。',
    CLOUD_RUNTIME_UPGRADE_REQUIRED: '云端执行端尚未支持项目管理。',
  }),
)

/** For a request that has failed. Its own message is never shown: it may be the bridge's or a schema's. */
export function cloudErrorText(failure: unknown): string {
  // A 404 without a code is taken to mean that the service doesn't know the route at all. With a
  // code, such as `CLOUD_COMPUTER_NOT_FOUND`, it gets the sentence for that code.
  const code = refusalCode(failure)
  return !code && refusalStatus(failure) === 404 ? '当前服务尚不支持云端电脑，请等待服务升级。' : cloudCodeText(code)
}

/** For the code in a receipt. */
export function cloudCodeText(code = ''): string {
  // A missing code becomes an empty string and ends here too, as does a code that the table
  // doesn't have yet. The sentence tells the user that the input was kept, so callers must have
  // kept it.
  return cloudTexts.get(code) ?? '连接暂时不可用，已保留输入，请稍后重试。'
}

export function projectOperationErrorText(code = ''): string {
  return projectTexts.get(code) ?? '云端操作未完成，请核对项目状态后重试。'
}
