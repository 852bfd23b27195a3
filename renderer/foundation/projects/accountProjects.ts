/**
 * The projects of the window's account: their own, then those that others share with them. They are read while something
 * shows them; what only offers them, as the palette does, takes what was read last.
 */
import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { asAccount, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { listProjectInvitations, listProjects, type ProjectRole } from '#renderer/foundation/cloud/projects.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { namesKey } from './localProjects.ts'

export interface AccountProject {
  id: string
  name: string
  description: string
  role: ProjectRole
  /** Who shares it; null for the person's own. */
  owner: string | null
}

interface Held {
  person: string | null
  projects: readonly AccountProject[] | null
  /** The last reading has failed, and what is here is older. */
  hasFailed: boolean
}

const nothing: Held = { person: null, projects: null, hasFailed: false }
const store = createStore<Held>(() => nothing)
const begin = latest()

export async function refreshAccountProjects(host: PlatformHost, person: string): Promise<void> {
  const isLatest = begin()
  if (store.getState().person !== person) store.setState({ ...nothing, person })
  const asked = asAccount(host, person)
  const [own, invited] = await Promise.all([listProjects(asked), listProjectInvitations(asked)])
  if (!isLatest()) return
  if (!own.ok) return store.setState({ hasFailed: true })
  const ids = new Set(own.value.map(({ id }) => id))
  const shared = invited.ok ? invited.value.sharedProjects.filter(({ id }) => !ids.has(id)) : []
  const projects = [
    ...own.value.map(({ id, name, description }) => ({ id, name, description, role: 'owner' as const, owner: null })),
    ...shared.map(({ id, name, description, owner }) => ({ id, name, description, role: 'member' as const, owner })),
  ]
  store.setState({ projects, hasFailed: false })
  writePref(namesKey(person), JSON.stringify(Object.fromEntries(projects.map(({ id, name }) => [id, name]))))
}

/** What this window has read of them for a person. */
export const knownAccountProjects = (person: string | null | undefined): readonly AccountProject[] => {
  const held = store.getState()
  return person && held.person === person ? (held.projects ?? []) : []
}

export interface AccountProjects extends Omit<Held, 'person'> {
  /** Nobody is signed in, or there is nowhere to. */
  isSignedOut: boolean
  refresh(): void
}

/** Reads them when the component that asks appears, and for each other person. */
export function useAccountProjects(isWanted = true): AccountProjects {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state: { account } }) => (account.signedIn && account.person?.id) || null)
  const held = useStore(store)
  const reader = HOST_CAN.platform ? person : null
  useEffect(() => {
    if (reader && isWanted) void refreshAccountProjects(api, reader)
  }, [api, reader, isWanted])
  return useMemo(() => {
    const { projects, hasFailed } = held.person === reader ? held : nothing
    const refresh = () => void (reader && refreshAccountProjects(api, reader))
    return { projects, hasFailed, isSignedOut: reader === null, refresh }
  }, [api, held, reader])
}
