/** Which conversation a call belongs to: the one that the person was at when it began, and to which they return. */
import { use, useEffect, useState } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import { focusComposerAfterAction } from '#renderer/foundation/kept/composer.ts'
import { closeSettings, currentRoute } from '#renderer/foundation/routes/navigation.ts'
import { AppContext, HostContext, type HostView } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { all, focusedElement } from '#renderer/shell/stores/elements.ts'
import { openPlace, PlaceOverlayStore } from '#renderer/shell/stores/place.ts'
import { onVoiceHistoryMoved, voiceRecordPrefix, type VoiceTargetRecord } from './history.ts'

export interface VoiceTarget {
  target: VoiceTargetRecord | null
  finish(): void
}

/**
 * Chooses the target once, on the first render, so opening another conversation during the call
 * doesn't change it. Mount this when the call begins: a later call needs a new mount to get its
 * own target and callId. Both contexts must be provided above it.
 */
export function useVoiceTarget(): VoiceTarget {
  const [app, host] = [use(AppContext)!, use(HostContext)!]
  const [first] = useState(() => chooseVoiceTarget(app, host))
  const [target, setTarget] = useState(first.target)
  // A new conversation gets its id with its first message, be it in the middle of the call.
  useEffect(
    () =>
      onVoiceHistoryMoved((from, { composerKey, threadId }) =>
        setTarget((now) =>
          now && voiceRecordPrefix(now) === voiceRecordPrefix(from) ? { ...now, composerKey, threadId } : now,
        ),
      ),
    [],
  )
  // Hands over the target as it is now, not the first one, so a draft that got its id during the
  // call is found by that id.
  return { target, finish: () => first.finish(target) }
}

function chooseVoiceTarget(app: StoreApi<AppState>, host: StoreApi<HostView>) {
  function whose() {
    const { account, workspace } = host.getState().state
    return { account: account.person?.id ?? null, incarnation: account.incarnation ?? null, workspace }
  }
  // Kept from the beginning of the call, for `finish` to compare with whoever is there at the end.
  const owner = whose()
  const { activeId, homeId } = app.getState()
  const { place } = PlaceOverlayStore.getState()

  const focused = focusedElement()
  const vuzezView = focused?.closest('[data-vuzez-about]') ?? all('[data-vuzez-full], [data-vuzez-sheet]')[0]
  // While the Vuzez has no conversation of its own, the composer behind its view keeps what is said.
  const isWithVuzez = !!vuzezView && homeId !== null
  const region =
    focused?.closest('[data-conversation]') ??
    all('[data-conversation]').find(({ dataset }) => dataset.conversation === activeId)
  const [composer] = all('[data-voice-composer]', region)
  // A composer on the page decides, even when it says that it has no thread: then this is null and
  // the key below comes from the composer, as with 'new'. Without a composer it is the active
  // conversation, or else the home one.
  const threadId = isWithVuzez ? homeId : composer ? (composer.dataset.voiceThread ?? null) : (activeId ?? homeId)
  const composerKey = threadId ?? composer?.dataset.voiceComposer
  const first: VoiceTargetRecord | null = composerKey
    ? { ...owner, threadId, composerKey, callId: crypto.randomUUID() }
    : null

  function finish(target: VoiceTargetRecord | null) {
    const threadId = target ? target.threadId : null
    // After a change of account, incarnation or workspace the person stays where they are.
    // Comparing the text works because `whose` builds both objects with the same order of keys.
    if (JSON.stringify(whose()) !== JSON.stringify(owner)) return
    const { open, startNew, conversations, ...now } = app.getState()
    const known = [now.activeId, now.homeId, ...conversations.map(({ id }) => id)]
    // A conversation that has gone from the lists meanwhile isn't opened.
    if (threadId !== null && !known.includes(threadId)) return
    if (currentRoute().kind === 'settings') closeSettings()

    const own = all('[data-voice-composer]').find(({ dataset }) => dataset.voiceComposer === target?.composerKey)
    // The draft's composer is still on the page, so nothing has to be opened; its text field gets
    // the focus in the next frame.
    if (own && threadId === null) return void requestAnimationFrame(() => own.querySelector('textarea')?.focus())
    if (threadId !== null) open(threadId)
    else if (target && place?.kind === 'project') openPlace(place)
    else startNew()
    focusComposerAfterAction()
  }

  return { target: first, finish }
}
