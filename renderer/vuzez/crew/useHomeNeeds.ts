/*
 * Hands out a function that merges the host store's state with the app store's, both read at call
 * time, and the crew updater taken at render.
 */
import { useContext } from 'react'
import { useCrew } from '#renderer/foundation/notices/crew.ts'
import { AppContext, HostContext } from '#renderer/foundation/state/contexts.ts'
import type { HomeNeeds } from './homeResult.ts'

/** As things stand when somebody asks. */
export function useHomeNeeds(): () => HomeNeeds {
  const [app, host] = [useContext(AppContext)!, useContext(HostContext)!]
  const { update: updateCrew } = useCrew()
  return () => ({ ...host.getState(), app: app.getState(), updateCrew })
}
