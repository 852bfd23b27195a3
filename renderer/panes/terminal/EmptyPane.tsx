/*
 * Fills the terminal pane while it has no tabs, with one line of status text. The pane hands over
 * its local store, the place, the engine's tabs and whether a shell can open, and these are
 * weighed in a fixed order to pick the text. A lost folder is settled before that order and adds
 * two buttons, which open a shell through the local tabs.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { LocalTabs, LocalTabsState } from './localTabs.ts'
import styles from './terminal.module.css'
import type { EngineTabs } from './useEngineTabs.ts'
import type { useLocalPlace } from './useLocalTabs.ts'

interface EmptyPaneProps {
  local: LocalTabs
  state: LocalTabsState
  place: ReturnType<typeof useLocalPlace>
  engine: EngineTabs
  canOpen: boolean
}

/** Why there is no terminal, and what can be done about it. */
export function EmptyPane(props: EmptyPaneProps): ReactNode {
  const { local, state, place } = props
  // Opening gives this problem when the place can't be told, so trying again asks for it anew,
  // while the root button skips that question.
  const hasLostFolder = place.isAllowed && state.problem === 'target'
  return (
    <div className={styles.empty}>
      <p role="status">{translate(hasLostFolder ? 'terminal.target' : reasonOf(props))}</p>
      {hasLostFolder && (
        <div className={styles.ways}>
          <Button onClick={() => void local.open()}>{translate('action.try_again')}</Button>
          <Button variant="ghost" onClick={() => void local.open({ root: true })}>
            {translate('terminal.open_root')}
          </Button>
        </div>
      )}
    </div>
  )
}

/**
 * The first match wins, so a failed start hides an engine problem, and that hides a missing
 * folder.
 */
function reasonOf({ state, place, engine, canOpen }: EmptyPaneProps): TextKey {
  const { problem, terminals, hasBegun, isOpening } = state
  if (place.isAllowed && problem === 'unavailable') return 'terminal.start_failed'
  if (engine.problem) return engine.problem
  if (engine.isMissing && place.isAllowed && !canOpen) return 'terminal.needs_update'
  if (canOpen && (!place.hasFolder || problem === 'no_folder')) return 'terminal.no_folder'
  // Says that there are none when the list has come, a shell has been opened or closed here, and
  // none is opening. Before that it still reads as waiting.
  if (canOpen && terminals !== null && hasBegun && !isOpening) return 'terminal.none'
  return place.isAllowed ? 'terminal.waiting' : 'terminal.cloud'
}
