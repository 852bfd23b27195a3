/** All that a main window shows: its panels, and what the address puts over them. */
import { type ReactNode, use, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import type { HashRoute } from '#renderer/foundation/routes/routes.ts'
import { AppContext, HostContext, useApp, useOpenPane, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import { RenderErrorBoundary } from '#renderer/kit/errors/RenderErrorBoundary.tsx'
import { LateFeedback } from '#renderer/shell/feedback/late.ts'
import { KeyboardHost } from '#renderer/shell/keyboard/KeyboardHost.tsx'
import { CallSlot, SettingsSlot } from '#renderer/shell/slots.ts'
import { followAwayTimes } from '#renderer/shell/stores/away.ts'
import { takeBegun } from '#renderer/shell/stores/begun.ts'
import { useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { useLink } from '#renderer/shell/stores/link.ts'
import { usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { usePlaceOverlay } from '#renderer/shell/stores/place.ts'
import { useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { isVoiceLauncherOpen, subscribeVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import { createRouteFollower } from './followRoute.ts'
import styles from './frame.module.css'
import { PanelLayout } from './PanelLayout.tsx'
import { Region } from './Region.tsx'
import { goHome, routeTitle } from './shellRoute.ts'
import { WithSought } from './WithSought.tsx'

type Problem = 'web.not_found' | 'web.conversation_missing'

/** `covered`: a page from outside stands in its place, with a title and keys of its own. */
export function Shell({ covered = false }: { covered?: boolean }): ReactNode {
  const needs = { app: use(AppContext)!, host: use(HostContext)!, openPane: useOpenPane() }
  const [follower] = useState(() => createRouteFollower(needs))
  useEffect(() => follower.start(), [follower])
  useEffect(followAwayTimes, [])

  const { route, missing } = useStore(follower.shown)
  const wantsFeedback = usePaletteOverlay(({ feedback }) => feedback !== null)
  const wantsCall = useSyncExternalStore(subscribeVoiceLauncher, isVoiceLauncherOpen)
  const isSettings = route.kind === 'settings'
  const problem = route.kind === 'unknown' ? 'web.not_found' : missing !== null ? 'web.conversation_missing' : null

  return (
    <>
      {!covered && <RouteTitle route={route} problem={problem} />}
      {/* A wrong link takes nothing away: terminals and drafts live on below its page. */}
      <PanelLayout hidden={covered || problem !== null} inert={isSettings && !HOST_CAN.desktop} />
      {/* Beside the layout: keys and their hint work on the page of a wrong link too. */}
      <Region name="keyboard" fallback={null}>
        {!covered && (
          <WithSought>
            <KeyboardHost />
          </WithSought>
        )}
      </Region>
      {problem && <ProblemPage problem={problem} route={route} />}
      <div className={styles.over}>
        <RenderErrorBoundary name={isSettings ? 'settings' : 'feedback'} compact resetKey={route}>
          {isSettings ? <SettingsSlot onClose={follower.closeSettings} /> : wantsFeedback && <LateFeedback />}
        </RenderErrorBoundary>
      </div>
      {wantsCall && <CallSlot />}
    </>
  )
}

/** The address says "home" of everything that has none of its own. */
function useTitleRoute(route: HashRoute): HashRoute {
  const place = usePlaceOverlay(({ place }) => place)
  const showsRoutines = useRoutinesOverlay(({ open }) => open)
  const page = useCustomizeOverlay(({ open, page }) => (open ? page : null))
  const id = useApp(({ activeId }) => activeId)
  const isSought = useLink(({ sought }) => sought !== null)
  // Until a conversation is found, nobody knows what it is called.
  if (isSought) return { kind: 'home' }
  const isToCome = route.kind === 'conversation' && route.id !== id
  if (route.kind !== 'home' && !isToCome) return route
  if (place) return { kind: 'place', place }
  if (showsRoutines) return { kind: 'routines' }
  if (page) return { kind: 'customize', page }
  return id === null ? route : { kind: 'conversation', id, pane: null }
}

/** Names the window, and tells a screen reader where it has gone. */
function RouteTitle({ route, problem }: { route: HashRoute; problem: Problem | null }) {
  useLocale()
  const registry = useRegistry()
  const shown = useTitleRoute(route)
  const vuzezName = useSyncExternalStore(registry.subscribe, registry.vuzezName)
  const conversation = useApp(({ homeId, conversations }) => {
    if (shown.kind !== 'conversation') return null
    return shown.id === homeId ? vuzezName : (conversations.find(({ id }) => id === shown.id)?.title ?? null)
  })
  const title = problem ? translate(problem) : routeTitle(shown, conversation)

  const said = useWentTo(problem ?? placeKey(shown), title, shown.kind === 'conversation' ? shown.id : null)
  useEffect(() => {
    document.title = `${title} · Ridavuz`
  }, [title])

  return (
    <p role="status" aria-live="polite" data-route-announce="" className="unseen">
      {said}
    </p>
  )
}

/** The heading of the first page speaks for itself. */
const placeKey = (route: HashRoute) => (route.kind === 'home' ? null : JSON.stringify({ ...route, pane: null }))

/** Said once for a step, however many titles the place has until it is there. A place that gets another name is no step. */
function useWentTo(place: string | null, title: string, conversation: string | null) {
  const [said, setSaid] = useState('')
  const from = useRef(place)
  const say = useEffectEvent(() => {
    from.current = place
    const begun = takeBegun()
    const isStep = place !== null && (begun === null || begun !== conversation)
    setSaid(isStep ? translate('web.went_to', { page: title }) : '')
  })
  useEffect(() => (place === from.current ? undefined : afterTask(say, 300)), [place])
  return said
}

function ProblemPage({ problem, route }: { problem: Problem; route: HashRoute }) {
  useLocale()
  // Back to where one was.
  const last = useApp(({ activeId, homeId }) => activeId ?? homeId)
  const heading = useRef<HTMLHeadingElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another wrong link is read out like the first
  useEffect(() => heading.current?.focus({ preventScroll: true }), [route])
  const marker = problem === 'web.not_found' ? 'data-route-not-found' : 'data-route-missing'
  return (
    <main ref={handsFocusOn} className={`water ${styles.problem}`} {...{ [marker]: '' }}>
      <h1 ref={heading} tabIndex={-1}>
        {translate(problem)}
      </h1>
      <p>{translate(`${problem}_hint`)}</p>
      <Button variant="primary" onClick={() => goHome(last)}>
        {translate('web.go_home')}
      </Button>
    </main>
  )
}
