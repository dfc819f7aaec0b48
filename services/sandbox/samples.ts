/*
 * Supplies made-up proteins and fills an account with two projects and one FASTA file to try the
 * sandbox on.
 */
import type { Assets } from '../library/assets.ts'
import type { Sandbox } from './sandbox.ts'

/**
 * The two strains differ in one of 80 residues, 79/80 or about 98.8% identity; the other three are
 * more distant. The tests' cluster counts depend on this.
 */
export const sampleProteins = `>oxrA_strain1 made-up sensor protein
MASKGEELRTDLEALKQAIERLGYDVVATAENGQEALELYKQHQPDLVLMDIRMPVMDGLEATRRIKELDPNAKVIMLTA
>oxrA_strain2 made-up sensor protein
MASKGEELRTDLEALKQAIERLGYEVVATAENGQEALELYKQHQPDLVLMDIRMPVMDGLEATRRIKELDPNAKVIMLTA
>oxrA_soil made-up relative
MSKGEQLRADLESLRQAVERLGFDVVGTAENGEEAIELYRQHKPDVVLLDIRMPGMDGIEAARRIRELDPKVIILTA
>oxrA_marine made-up relative
MTDKAEDLRQELDALKSALEGLGYDIVAEASDGQQALDLFKEHHPDLILMDVNMPELSGLDATKQIKAQHPDTQVLMLSA
>oxrB made-up paralogue
MQLRTELNALKKILESQGYEVLTASNGKEGLELAKRERPDLIILDLMMPEMDGFEVCRKLKEDPETKHIPVIFLTA
`

export function addSandboxSamples({ assets, sandbox }: { assets: Assets; sandbox: Sandbox }, accountId: number): void {
  // Projects are listed in the order they were added, so this one comes first.
  sandbox.projects.add(accountId, '氧化应激调控')
  sandbox.projects.add(accountId, '土壤菌群普查')
  assets.add(accountId, { name: 'oxrA 同源蛋白.fasta', bytes: Buffer.from(sampleProteins) })
}
