/*
 * Tells the user what a failed gateway request cost and that the conversation and input are kept.
 * A charge state other than the two settled ones reads as still being checked.
 */
import type { GatewayFailure } from '../../../common/turn-failures/index.ts'

export function ChargeFailureNote({ failure }: { failure: GatewayFailure }) {
  return (
    <>
      <p>
        <small>{chargeStateText(failure)}</small>
      </p>
      <p>
        <small>当前会话和输入已保留，本次请求不会自动重发。</small>
      </p>
    </>
  )
}

function chargeStateText({ chargeState }: GatewayFailure): string {
  if (chargeState === 'not_charged') return '本次未扣费。'
  return chargeState === 'charged' ? '本次已按实际用量结算。' : '本次费用仍在核对中。'
}
