/*
 * Shows and changes the thinking effort of a model. The hook reads the stored choice, for a thread
 * or for the next conversation, and the component reconciles it with what the model supports
 * before showing it. Pill and keyboard share one ring of options and one function to choose, which
 * writes back to the store that the hook reads.
 */
import type { ReactNode } from 'react'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import { EffortPill } from '#renderer/composer/models/usage/EffortPill.tsx'
import { beginningEffort, rememberEffort, useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import type { CatalogModel, EffortLevel } from '#renderer/foundation/models/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useKeyNames, useThinkingKeys } from './chipKeys.ts'
import { chooseDefaultEffort } from './defaultEffort.ts'
import { effectiveEffort } from './shownModel.ts'

/** What was chosen for the conversation, or without one for the next; null where nothing goes out with a message. */
export function useChosenEffort(threadId: string | null): string | null {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  return useModelChoice((choice) => (threadId === null ? beginningEffort(choice) : choice.effort(person, threadId)))
}

interface ModelThinkingProps {
  model: CatalogModel
  thread: ThreadSettingsHandle | null
  isOnTop(): boolean
}

/** How hard the model thinks, where it can be told. */
export function ModelThinking({ model, thread, isOnTop }: ModelThinkingProps): ReactNode {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const toasts = useToastManager()
  const keys = useKeyNames('app.thinking')
  const chosen = useChosenEffort(thread?.threadId ?? null)
  const shown = effectiveEffort(model, chosen, thread?.settings?.effort)
  // Auto comes first and the set drops a second one, so levels of low and high give a ring of
  // auto, low, high.
  const options = [...new Set<EffortLevel>(['auto', ...model.levels])]

  // In a thread the level is remembered per person and thread; without one it becomes the default,
  // which needs the api and may have something to tell in a toast.
  function choose(level: EffortLevel) {
    if (thread) rememberEffort(person, thread.threadId, level)
    else void chooseDefaultEffort(api, toasts, level)
  }
  useThinkingKeys({ isOnTop, ring: options, shown, choose })
  return <EffortPill {...{ shown, options }} onChange={choose} shortcut={keys.shown} ariaShortcut={keys.all} />
}
