import { Colleague } from '../../support/journeys/colleague.ts'
import { TestMessenger } from '../../support/services/messenger.ts'
import { type TestAccount, TestServices } from '../../support/services.ts'
import type { Figure } from '../measuring/figure.ts'
import { inspectable } from '../measuring/main-thread.ts'

export interface Scene {
  services: TestServices
  messenger: TestMessenger
  reader: Colleague
  /** A new friend of the reader, with that many messages. */
  aFriend(
    name: string,
    count: number,
    saidAt?: Parameters<TestMessenger['fill']>[2],
  ): { friend: TestAccount; chat: ReturnType<TestMessenger['direct']> }
}

/** Services with the trial account's application in front of them. */
export async function* inScene(measure: (scene: Scene) => AsyncIterable<Figure>): AsyncIterable<Figure> {
  const services = await TestServices.start()
  const messenger = new TestMessenger(services)
  const reader = await Colleague.signIn(services, services.trial, inspectable)
  const aFriend: Scene['aFriend'] = (nickname, count, saidAt) => {
    const friend = services.addAccount({ nickname })
    const chat = messenger.direct(services.trial, friend)
    messenger.fill(chat, count, saidAt)
    return { friend, chat }
  }
  try {
    yield* measure({ services, messenger, reader, aFriend })
  } finally {
    await reader.leave()
    await services.close()
  }
}

/** Runs in the page: the time of the frame that first shows a row with this text. */
export function timeOfRow(text: string): Promise<number> {
  return new Promise(resolve => {
    const observer = new MutationObserver(() => {
      if (![...document.querySelectorAll('.collaboration-text')].some(row => row.textContent === text)) return
      observer.disconnect()
      requestAnimationFrame(() => resolve(Date.now()))
    })
    observer.observe(document.body, { childList: true, subtree: true })
  })
}
