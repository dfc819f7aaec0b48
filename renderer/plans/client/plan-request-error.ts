/** `status` is there only when the service itself has refused. */
export class PlanRequestError extends Error {
  override readonly name = 'PlanRequestError'

  constructor(
    message: string,
    readonly code?: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

export const unreadableAnswer = () => new PlanRequestError('计划服务返回的内容无法识别，请稍后重试。')
