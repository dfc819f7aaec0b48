const resumePhrases = [
  /^我已完成网页人工操作，允许继续当前网页任务。?$/,
  /^(登录|验证|人工操作)(已完成|好了)[，, ]*(可以|允许)(继续|恢复)(网页操作|网页任务)?[。.!！]?$/,
]

/** Whether a message says nothing but that the agent may have the browser back. */
export function isResumePhrase(message: string): boolean {
  return resumePhrases.some(phrase => phrase.test(message.trim()))
}

interface InputMark {
  type: string
  key?: string
  button?: number | string
  x?: number
  y?: number
}

/** Whether a page has seen the very input that the agent sent, and not the user's. */
export function sameInputEvent(expected: InputMark, observed: InputMark): boolean {
  return (
    expected.type === observed.type &&
    expected.key === observed.key &&
    (expected.button === undefined || expected.button === observed.button) &&
    isSamePlace(expected.x, observed.x) &&
    isSamePlace(expected.y, observed.y)
  )
}

function isSamePlace(one: number | undefined, other: number | undefined): boolean {
  return one === undefined || other === undefined ? one === other : Math.abs(one - other) <= 1 / 1024
}
