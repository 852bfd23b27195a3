import { useContext, useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { type ModelChoice, modelChoice, useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { composerStore } from '#renderer/foundation/kept/drafts.ts'
import { AppContext, HostContext, useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { type HomeSend, homeSend, type Page } from './homeSend.ts'
import { type HomeFacts, homeDraftKey, homeObjection, homePageState } from './pageState.ts'
import type { HomeProject, StartPlace } from './slots.ts'
import { useDraftPlace } from './useDraftPlace.ts'
import { useStrayWords } from './useStrayWords.ts'

const patienceMs = 15_000

const hasChoice = (choice: ModelChoice) => Boolean(choice.pending()?.model || choice.agent())
const ofFolder = ({ config, workspace, trustSkipped }: AppState) => ({ config, workspace, trustSkipped })

export type HomePage = ReturnType<typeof useHomePage>

/** The state of a page on which conversations begin, with its draft and what sends it. `mode` is what they begin in. */
export function useHomePage(start: StartPlace, mode: string | undefined, project?: HomeProject) {
  const host = useHost(({ state }) => state)
  const known = { host, start, ...useApp(useShallow(ofFolder)), hasChoice: useModelChoice(hasChoice) }
  // An Engine that is still starting has a time limit of its own, and tells when that is over.
  const isWaiting = homePageState({ ...known, isLate: false }) === 'loading' && host.engine.state !== 'starting'
  const facts: HomeFacts = { ...known, isLate: useIsLate(isWaiting ? host.workspace : null) }

  const { draftKey, scope } = useDraftPlace(known, project)
  useStrayWords(project ? null : scope)

  const state = homePageState(facts)
  usePassingObjection(scope, homeObjection(state, facts))

  const send = useHomeSend({ ...facts, mode, project }, draftKey)
  return { facts, state, draftKey, scope, send }
}

/** True once the page has waited too long for that folder. */
function useIsLate(awaited: string | null): boolean {
  const [late, setLate] = useState<string | null>(null)
  useEffect(() => {
    if (awaited === null) return
    const timer = setTimeout(() => setLate(awaited), patienceMs)
    return () => {
      clearTimeout(timer)
      setLate(null)
    }
  }, [awaited])
  return awaited !== null && late === awaited
}

/** What the composer says of a send that came too early goes when its reason does. */
function usePassingObjection(scope: string, objection: string | null) {
  useEffect(() => {
    if (objection === null) return
    const draft = composerStore(scope)
    return () => {
      if (draft.getState().problem?.message === objection) draft.setState({ problem: null })
    }
  }, [scope, objection])
}

/** A send outlives the page that began it, so it reads the window's stores itself, for as long as they are about its place. */
function useHomeSend(drawn: Page, draftKey: string): HomeSend {
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const registry = useRegistry()

  function look(): Page {
    const folder = ofFolder(app.getState())
    const now = { ...drawn, ...folder, host: host.getState().state, hasChoice: hasChoice(modelChoice) }
    return homeDraftKey(now.host, now.start, now.project) === draftKey ? now : drawn
  }
  return (prompt, images, draft, isAwaited = app.getState().waiting()) =>
    homeSend({ api: host.getState().api, host, app, registry, look }, { prompt, images, draft, isAwaited })
}
