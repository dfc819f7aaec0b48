/*
 * Gives an account one stopped 'standard' computer at the tariff's consent version.
 */
import type { Computers } from './computers.ts'

export function addComputerSamples({ computers }: { computers: Computers }, accountId: number): void {
  computers.registry.add(accountId, 'standard', computers.tariff.consent.tariff_version)
}
