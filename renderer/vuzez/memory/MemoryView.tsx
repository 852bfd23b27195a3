/** What the Vuzez remembers: the person agrees to it, changes it, adds to it, and takes it back. */
import { type ReactNode, useState } from 'react'
import type { ConfigWriteResult } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useHost, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { leavesFocusAround } from './FactRows.tsx'
import { useBegunFacts } from './begun.ts'
import { FactSection } from './FactSection.tsx'
import { disableMemory, enableMemory, isCandidate, type MemoryFact } from './lens.ts'
import { reloadMemoryLens, useMemoryLens } from './lensStore.ts'
import styles from './memory.module.css'
import { useFactActions } from './useFactActions.ts'

/** With fewer of them one finds everything at a glance. */
const fewFacts = 20

/**
 * Chooses what is shown by the state of the lens. Before the first reading there is no state, and
 * the view is marked as loading. When the Engine can't be reached after facts were read, the
 * notice stands above those earlier facts, because the store carries them over into the new lens.
 * Memory that is off hides them even if the lens still has them.
 */
export function MemoryView(): ReactNode {
  useLocale()
  const { lens, loading } = useMemoryLens()
  // While an Engine starts, the host answers for it as for memory that is off.
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // An 'off' counts only once the Engine is ready; until then it is shown as 'unavailable', so
  // nobody is offered to turn on memory that may be on already.
  const state = lens?.state === 'off' && !isReady ? 'unavailable' : lens?.state
  return (
    <section
      // The focus comes here when memory was turned on or off: that is how one hears of it.
      aria-label={translate(state === 'off' ? 'your_vuzez.memory.off' : 'your_vuzez.memory')}
      className={styles.view}
      tabIndex={-1}
      data-memory-view={state ?? 'loading'}
      aria-busy={loading || undefined}
    >
      {state === 'off' && <TurnedOff />}
      {state === 'unavailable' && (
        <div data-memory-blocked="">
          <Notice
            tone="error"
            title={translate('state.unavailable')}
            action={{
              label: translate('your_vuzez.memory.try_again'),
              loading,
              // During a reading this joins the one that runs instead of starting a second.
              onPress: () => void reloadMemoryLens(),
            }}
          >
            {translate('your_vuzez.memory.blocked')}
          </Notice>
        </div>
      )}
      {state !== 'off' && lens?.facts && <Facts facts={lens.facts} />}
    </section>
  )
}

/**
 * Holds what both sections share: the search, the actions and the id being written about. As there
 * is one such id, opening an editor in one section closes that in the other.
 */
function Facts({ facts }: { facts: readonly MemoryFact[] }) {
  const actions = useFactActions()
  const [query, setQuery] = useState('')
  const [writing, setWriting] = useState<string | null>(null)
  // An id stays in this set after its editor has closed, so its row can still tell of unsaved
  // words.
  const begun = useBegunFacts(writing)
  // Facts that wait for an answer don't count: 20 others and 5 waiting show no search field, 21
  // others do.
  const isLong = facts.filter((fact) => !isCandidate(fact)).length > fewFacts
  // Once the list is short again the query is ignored, though it is still held. Otherwise it would
  // go on hiding facts with no field left to clear it.
  const sought = isLong ? query.trim().toLowerCase() : ''
  // Searches the waiting facts too, without regard to case. With nothing sought, each fact is
  // found.
  const found = facts.filter(({ text }) => text.toLowerCase().includes(sought))
  return (
    <>
      {isLong && (
        <SearchField
          className={styles.search}
          label={translate('your_vuzez.memory.search')}
          placeholder={translate('your_vuzez.memory.search')}
          marker="memory-search"
          value={query}
          onValueChange={setQuery}
          {...(sought && { count: found.length })}
        />
      )}
      {sought && found.length === 0 && <p className={styles.quiet}>{translate('your_vuzez.memory.no_match')}</p>}
      {(['you', 'learned'] as const).map((section) => (
        <FactSection
          key={section}
          {...{ section, found, actions, begun, writing, setWriting }}
          all={facts}
          isSearched={sought !== ''}
        />
      ))}
      <Foot />
    </>
  )
}

/** Turns memory on or off, and says so where that isn't seen. */
function useSwitch(change: (host: EngineHost) => Promise<ConfigWriteResult>) {
  // Gives the props for a button that runs the change. The new state isn't set here: it shows once
  // the lens has been read again.
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const [isBusy, setBusy] = useState(false)
  async function press() {
    setBusy(true)
    const result = await change(api)
    toastConfigResult(toasts, result, () => void reloadMemoryLens())
    // Only an applied change is worth a new reading. Waiting for it keeps the button loading until
    // the view can show the outcome.
    if (result.kind === 'applied') await reloadMemoryLens()
    setBusy(false)
  }
  return { loading: isBusy, onClick: () => void press() }
}

/**
 * Goes away once memory is on. If the focus was inside, it moves to the view around it, whose
 * label then names the new state.
 */
function TurnedOff() {
  const name = useVuzezStatus(({ name }) => name)
  const pressed = useSwitch(enableMemory)
  return (
    <section ref={leavesFocusAround} className={`card ${styles.off}`} data-memory-off="">
      <h2>{translate('your_vuzez.memory.off')}</h2>
      <p>{translate('your_vuzez.memory.off_line', { name })}</p>
      <Button variant="primary" data-memory-turn-on="" {...pressed}>
        {translate('your_vuzez.memory.turn_on')}
      </Button>
    </section>
  )
}

/**
 * Stands below the facts, so it is also there while the Engine can't be reached but earlier facts
 * are shown. It hands on the focus as the card for turning on does.
 */
function Foot() {
  const name = useVuzezStatus(({ name }) => name)
  const pressed = useSwitch(disableMemory)
  return (
    <footer ref={leavesFocusAround} className={styles.foot}>
      <p className={styles.quiet}>{translate('your_vuzez.memory.turn_off_line', { name })}</p>
      <Button variant="ghost" data-memory-turn-off="" {...pressed}>
        {translate('your_vuzez.memory.turn_off')}
      </Button>
    </footer>
  )
}
