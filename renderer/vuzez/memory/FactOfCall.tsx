/** Under a call with which the agent has remembered or forgotten something: what it is, and what the person can do about it. */
import { type ReactNode, useId } from 'react'
import type { EngineItem } from '#core/engine/conversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { factOfCall } from '#renderer/foundation/thread/tools.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { leavesFocusAround, Wish } from './FactRows.tsx'
import { isCandidate } from './lens.ts'
import { factIn, useToldFact } from './lensStore.ts'
import styles from './memory.module.css'
import { useFactActions } from './useFactActions.ts'

/**
 * Shows a wish card while the fact is a candidate, and otherwise its text: with a button to remove
 * it while it is there, or one to undo once a forgotten fact is gone.
 */
export function FactOfCall({ item }: { item: EngineItem }): ReactNode {
  useLocale()
  // Ties the buttons to the text of the fact, since "remove" or "undo" alone does not say what it
  // is about.
  const words = useId()
  const told = factOfCall(item)
  // An item that has not ended, or whose time cannot be read, counts as 0: `Date.parse` gives NaN
  // for it.
  const memory = useToldFact(told?.id ?? null, Date.parse(item.ended_at ?? '') || 0)
  const actions = useFactActions()
  // Comes after all hooks, because React needs them in the same order at every render. Until here
  // they have to cope with no fact.
  if (!told) return null

  // Undefined and null differ here. With the lens off it is undefined: the told text stands
  // without buttons. Only null means that the fact is gone.
  const fact = memory.lens?.state === 'off' ? undefined : factIn(memory, told.id)
  // The text of the fact that this one replaces; null when it replaces none or that one is not
  // found.
  const before = (fact?.replaces && factIn(memory, fact.replaces)?.text) || null
  const isGone = fact === null
  // Shared by both buttons. They are disabled while an action on this fact runs, but stay
  // focusable, so the keyboard keeps its place.
  const button = {
    ...({ variant: 'ghost', 'data-size': 'compact', 'aria-describedby': words, focusableWhenDisabled: true } as const),
    ref: leavesFocusAround,
    disabled: actions.busy.has(told.id),
  }
  // Can take focus from a script, but is not a stop for the Tab key.
  return (
    <div className={styles.told} tabIndex={-1}>
      {fact && isCandidate(fact) ? (
        <div key="wish" ref={leavesFocusAround} className={`card ${styles.wish}`} data-memory-candidate={fact.id}>
          <Wish {...{ fact, before, actions }} />
        </div>
      ) : (
        <div className={styles.remembered} data-memory-fact={told.id}>
          <span id={words} dir="auto" data-gone={isGone ? '' : undefined}>
            {fact?.text ?? told.text}
          </span>
          {fact && (
            <Button {...button} data-memory-remove="" onClick={() => void actions.remove(fact)}>
              {translate('your_vuzez.memory.remove')}
            </Button>
          )}
          {isGone && !told.isForgotten && <small>{translate('your_vuzez.memory.removed')}</small>}
          {isGone && told.isForgotten && (
            <Button {...button} data-memory-undo="" onClick={() => void actions.bringBack(told, told.text)}>
              {translate('action.undo')}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
