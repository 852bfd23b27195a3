import { useEffect, useMemo } from 'react'
import { isRecord, parseJson } from '#core/records/open.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { foldersKey, joinProjects, namesKey, projectsKey, readLocalProjects } from './localProjects.ts'
import { type LocalProject, parseProjectFolders, projectOf } from './records.ts'

const isText = (_text: string): _text is string => true

/** Those of the window's person, as all windows change them. */
export function useLocalProjects(): readonly LocalProject[] {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [own] = usePref(projectsKey(person), isText, '')
  const [signedOut] = usePref(projectsKey(null), isText, '')
  useEffect(() => {
    // Whoever signs in first takes over what was set up before.
    if (signedOut) readLocalProjects(person)
  }, [person, signedOut])
  return useMemo(() => joinProjects(own, person === null ? null : signedOut), [person, own, signedOut])
}

/** The folders here that belong to projects of the person's account, by their ids. */
export function useProjectFolders(): Readonly<Record<string, readonly string[]>> {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const [text] = usePref(foldersKey(person), isText, '')
  return useMemo(() => parseProjectFolders(text), [text])
}

/**
 * All that a folder here can belong to: local projects, and those of the account that have folders here. The latter go by
 * the names that they had when this computer last read them.
 */
export function usePlacedProjects(): readonly LocalProject[] {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const local = useLocalProjects()
  const linked = useProjectFolders()
  const [text] = usePref(namesKey(person), isText, '')
  return useMemo(() => {
    const names = parseJson(text)
    const nameOf = (id: string) => (isRecord(names) ? names[id] : undefined)
    return [...local, ...Object.entries(linked).map(([id, folders]) => projectOf(folders, { id, name: nameOf(id) }))]
  }, [local, linked, text])
}
