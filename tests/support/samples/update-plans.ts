/*
 * Reads the install plans from the transaction folders under `userData`, accepting any folder name
 * that is not empty and dropping folders for which no plan is found.
 */
import { join } from 'node:path'
import {
  findPlan,
  type InstallPlan,
  listTransactionFolders,
  planPathIn,
} from '../../../main/updates/install/install-plan.ts'

export async function plansIn(userData: string): Promise<InstallPlan[]> {
  const folders = await listTransactionFolders(join(userData, 'update-transactions'), /./)
  const plans = await Promise.all(folders.map(folder => findPlan(planPathIn(folder))))
  return plans.filter(plan => plan !== undefined)
}
