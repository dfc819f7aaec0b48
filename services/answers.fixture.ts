/** Status and parsed body of an answer. */
export async function answerOf(sent: Promise<Response>) {
  const response = await sent
  return { status: response.status, headers: response.headers, body: JSON.parse(await response.text()) }
}

/** `200`, or status and code of a refusal, as in `400 OTP_INVALID`. */
export async function outcomeOf(sent: Promise<Response>): Promise<string> {
  const { status, body } = await answerOf(sent)
  return [status, body.detail?.code].filter(Boolean).join(' ')
}
