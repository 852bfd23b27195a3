/*
 * Loads one project with its people, files and, for the owner, programs, and holds them as one
 * state. The project is read first, because its role decides whether programs are asked for; a
 * refusal there blocks the page, while a refusal of the other parts only leaves them null.
 * Starting another `reload`, or unmounting, outdates the one that is running.
 */
import { useCallback, useEffect, useState } from 'react'
import { asAccount, type PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import {
  listProjectFiles,
  listProjectPrograms,
  loadProject,
  loadProjectPeople,
  type ProjectDetail,
  type ProjectFile,
  type ProjectPeople,
  type ProjectProgram,
} from '#renderer/foundation/cloud/projects.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

/** What can't be read is null. */
export interface ProjectData {
  detail: ProjectDetail
  people: ProjectPeople | null
  files: ProjectFile[] | null
  /** Only the owner sees them. */
  programs: ProjectProgram[] | null
}

export type ProjectState =
  { kind: 'loading' } | { kind: 'blocked'; refusal: PlatformRefusal } | ({ kind: 'ready' } & ProjectData)

/** One project, for as long as its page is there. What is known of it stays while it is read again. */
export function useProjectDetail(id: string, person: string) {
  const api = useHost(({ api }) => api)
  const [state, setState] = useState<ProjectState>({ kind: 'loading' })
  const [begin] = useState(latest)

  const reload = useCallback(async () => {
    const isLatest = begin()
    const host = asAccount(api, person)
    const read = await loadProject(host, id)
    // Checked after each wait, so an outdated reload neither sets a state nor starts the second
    // round of requests.
    if (!isLatest()) return
    if (!read.ok) return setState({ kind: 'blocked', refusal: read.refusal })
    // Nobody but an owner causes a request for programs; for others the null passes straight
    // through `Promise.all`.
    const [people, files, programs] = await Promise.all([
      loadProjectPeople(host, id),
      listProjectFiles(host, id),
      read.value.role === 'owner' ? listProjectPrograms(host, id) : null,
    ])
    if (!isLatest()) return
    setState({
      ...{ kind: 'ready', detail: read.value, people: people.ok ? people.value : null },
      ...{ files: files.ok ? files.value : null, programs: programs?.ok ? programs.value : null },
    })
  }, [api, id, person, begin])

  useEffect(() => {
    void reload()
    return () => void begin()
  }, [reload, begin])

  // Changes the detail on screen without a request and keeps people, files and programs. While
  // loading or blocked there is no detail, so the call does nothing.
  const replace = useCallback(
    (change: (detail: ProjectDetail) => ProjectDetail) =>
      setState((before) => (before.kind === 'ready' ? { ...before, detail: change(before.detail) } : before)),
    [],
  )
  return { state, replace, reload }
}
