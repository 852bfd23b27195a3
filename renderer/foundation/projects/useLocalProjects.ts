import { useEffect, useMemo } from 'react'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { foldersKey, joinProjects, projectsKey, readLocalProjects } from './localProjects.ts'
import { type LocalProject, parseProjectFolders } from './records.ts'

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
