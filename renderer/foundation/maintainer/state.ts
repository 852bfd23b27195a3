/** The repositories that the Vuzez looks after for the person, and what it works on there. */
import { createStore } from 'zustand/vanilla'
import { useStore } from 'zustand'
import type { MaintainerRepository, MaintainerTicket, WouldHaveDone } from './records.ts'

export interface RepositoryWork {
  tickets: readonly MaintainerTicket[]
  wouldHaveDone: readonly WouldHaveDone[]
}

export interface MaintainerState {
  /** Null before the first answer, and where nobody is looked after at all; false when the list can't be read. */
  available: boolean | null
  repositories: readonly MaintainerRepository[]
  /** By repository. */
  work: Readonly<Record<string, RepositoryWork>>
}

export const nothingMaintained: MaintainerState = { available: null, repositories: [], work: {} }

export const MaintainerStore = createStore<MaintainerState>(() => nothingMaintained)

export const getMaintainerState = MaintainerStore.getState

export const useMaintainer = <Part>(select: (state: MaintainerState) => Part): Part => useStore(MaintainerStore, select)

export const maintainedById = ({ repositories }: MaintainerState, id: string | null) =>
  repositories.find((one) => one.id === id)

/** What it works on there. Once it is switched off, nobody can answer any more, and nobody looks how it went on. */
export const ticketsIn = (state: MaintainerState, id: string): readonly MaintainerTicket[] =>
  (maintainedById(state, id)?.enabled && state.work[id]?.tickets) || []

/** `name` is "owner/name"; the code host takes large and small letters for the same. */
export const maintainedNamed = ({ repositories }: MaintainerState, name: string | null | undefined) =>
  repositories.find(({ repo }) => repo.toLowerCase() === name?.toLowerCase())
