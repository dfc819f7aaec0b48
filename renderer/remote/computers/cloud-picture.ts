import type { CloudComputer, CloudWorkspace } from '../client/index.ts'

/** What the window knows of the account's cloud computers. */
export interface CloudPicture {
  computers: CloudComputer[]
  /** Each with the record that `computers` has of its computer, and with its freshness. */
  workspaces: CloudWorkspace[]
  /** Those whose workspace couldn't be read in the last round. */
  staleComputerIds: string[]
  loaded: boolean
  error: string
}

/** A listed computer, with its workspace if that could be read. */
export interface Reading {
  computer: CloudComputer
  workspace?: CloudWorkspace
}

type Holdings = Pick<CloudPicture, 'computers' | 'workspaces' | 'staleComputerIds'>

export const emptyPicture: CloudPicture = {
  computers: [],
  workspaces: [],
  staleComputerIds: [],
  loaded: false,
  error: '',
}

export function findWorkspace({ workspaces }: Pick<CloudPicture, 'workspaces'>, computerId: string | undefined) {
  return workspaces.find(({ computer }) => computer.id === computerId)
}

/** The picture has newer knowledge of the `touched` computers than the round. */
export function withRound(picture: CloudPicture, readings: Reading[], touched: ReadonlySet<string>): CloudPicture {
  const kept = picture.computers.filter(({ id }) => touched.has(id))
  const listed = readings.map(({ computer, workspace }) => {
    return kept.find(({ id }) => id === computer.id) ?? workspace?.computer ?? computer
  })
  const computers = [...new Set([...listed, ...kept])]
  const untouched = readings.filter(({ computer }) => !touched.has(computer.id))
  const workspaces = computers.flatMap(({ id }) => {
    return untouched.find(({ computer }) => computer.id === id)?.workspace ?? findWorkspace(picture, id) ?? []
  })
  const staleComputerIds = untouched.filter(({ workspace }) => !workspace).map(({ computer }) => computer.id)
  const error = staleComputerIds.length > 0 ? '部分云端状态暂未更新' : ''
  return { ...aligned({ computers, workspaces, staleComputerIds }), loaded: true, error }
}

/** `isWithoutComputers` says that the failure means there are none. It is believed if none are known. */
export function withFailedRound(picture: CloudPicture, isWithoutComputers: boolean): CloudPicture {
  const staleComputerIds = picture.computers.map(({ id }) => id)
  const error = isWithoutComputers && staleComputerIds.length === 0 ? '' : '云端状态暂未更新'
  return { ...aligned({ ...picture, staleComputerIds }), loaded: picture.loaded || isWithoutComputers, error }
}

export function withWorkspace(picture: CloudPicture, workspace: CloudWorkspace): CloudPicture {
  const { id } = workspace.computer
  const holdings = aligned({
    computers: [...picture.computers.filter(computer => computer.id !== id), workspace.computer],
    workspaces: [...picture.workspaces.filter(({ computer }) => computer.id !== id), workspace],
    staleComputerIds: picture.staleComputerIds.filter(stale => stale !== id),
  })
  return { ...holdings, loaded: picture.loaded, error: picture.error }
}

function aligned({ computers, workspaces, staleComputerIds }: Holdings): Holdings {
  return {
    computers,
    staleComputerIds,
    workspaces: workspaces.map(workspace => ({
      ...workspace,
      computer: computers.find(({ id }) => id === workspace.computer.id) ?? workspace.computer,
      statusFreshness: staleComputerIds.includes(workspace.computer.id) ? 'stale' : 'confirmed',
    })),
  }
}
