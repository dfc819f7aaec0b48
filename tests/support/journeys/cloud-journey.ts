import { chooseFromAccountMenu, signIn } from '../person.ts'
import type { Journey } from './journey.ts'

export const press = (journey: Journey, name: string | RegExp) => journey.control('button', name).click()

/** Waits for a text that may also stand in a hidden view. */
export const see = ({ page }: Journey, text: string | RegExp) =>
  page.getByText(text).filter({ visible: true }).first().waitFor()

/** Signs in, and leaves the dialog open with that name in it. */
export async function beginCloudProject(journey: Journey, name: string): Promise<void> {
  await signIn(journey.page, journey.services.trial)
  await chooseFromAccountMenu(journey.page, '云端电脑')
  await press(journey, '新建云端项目')
  await journey.control('textbox', '项目名称').fill(name)
}
