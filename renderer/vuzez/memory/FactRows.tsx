/** A fact in the sheet. One that waits for an answer has a ground. */
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { formatShortDate } from '#renderer/content/display/labels.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { fieldOf } from './begun.ts'
import type { MemoryFact } from './lens.ts'
import { factIn, useToldFact } from './lensStore.ts'
import styles from './memory.module.css'
import { type FactActions, newFact } from './useFactActions.ts'

interface RowProps {
  fact: MemoryFact
  actions: FactActions
}

/** As a ref: whoever goes on by keys is at the next row once this has gone, and at no button that they haven't chosen. */
export const passFocusOn = (row: HTMLElement | null) => () => {
  if (!row?.contains(document.activeElement)) return
  const list = row.parentElement!
  const rows = [...list.querySelectorAll<HTMLElement>(':scope > [tabindex]')]
  const at = rows.indexOf(row)
  const next = rows[at + 1] ?? rows[at - 1] ?? list.closest<HTMLElement>('[tabindex]')
  next?.focus()
}

/** As a ref, for what goes when it is pressed: the keys stay with what it is in. */
export const leavesFocusAround = (part: HTMLElement | null) => () => {
  if (!part?.contains(document.activeElement)) return
  part.parentElement?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
}

export function CandidateRow({ fact, before, actions }: RowProps & { before: string | null }): ReactNode {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: after one answer, the next Enter must not answer what nobody has read
    <li ref={passFocusOn} className={`card ${styles.wish}`} tabIndex={0} data-memory-candidate={fact.id}>
      <Wish {...{ fact, before, actions }} />
    </li>
  )
}

/** The question, what it is about, and both answers. */
export function Wish({ fact, before, actions }: RowProps & { before: string | null }): ReactNode {
  const words = useId()
  const answer = {
    ...({ 'data-size': 'compact', 'aria-describedby': words, focusableWhenDisabled: true } as const),
    disabled: actions.busy.has(fact.id),
  }
  return (
    <>
      <small>{translate(before === null ? 'your_vuzez.memory.wants' : 'your_vuzez.memory.wants_change')}</small>
      {before !== null && <del dir="auto">{before}</del>}
      <p id={words} dir="auto">
        {fact.text}
      </p>
      <div className={styles.actions}>
        <Button {...answer} data-memory-keep="" onClick={() => void actions.keep(fact)}>
          {translate('your_vuzez.memory.keep')}
        </Button>
        <Button {...answer} variant="ghost" data-memory-reject="" onClick={() => void actions.reject(fact)}>
          {translate('your_vuzez.memory.not_this')}
        </Button>
      </div>
    </>
  )
}

interface FactRowProps extends RowProps {
  name: string
  /** It was just written. */
  takesFocus: boolean
  /** Somebody has begun to change it. */
  isBegun: boolean
  onEdit(): void
}

export function FactRow({ fact, name, actions, takesFocus, isBegun, onEdit }: FactRowProps): ReactNode {
  const row = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => passFocusOn(row.current), [])
  useLayoutEffect(() => {
    if (takesFocus) row.current?.focus()
  }, [takesFocus])
  const [words, source] = [useId(), useId()]
  const date = formatShortDate(fact.at)
  const change = { disabled: actions.busy.has(fact.id), 'data-size': 'compact', 'aria-describedby': words } as const
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: whoever goes through the list by keys hears each fact
    <li ref={row} className={styles.fact} tabIndex={0} aria-describedby={source} data-memory-fact={fact.id}>
      <span className={styles.words}>
        <span id={words} dir="auto">
          {fact.text}
        </span>
        <small id={source}>
          {fact.source === 'you'
            ? translate('your_vuzez.memory.from_you', { date })
            : translate('your_vuzez.memory.from_vuzez', { name, date })}
        </small>
        {isBegun && <Unsaved id={fact.id} />}
      </span>
      <span className={styles.later}>
        <Button {...change} variant="ghost" data-memory-edit="" onClick={onEdit}>
          {translate('your_vuzez.memory.edit')}
        </Button>
        <Button {...change} variant="ghost" data-memory-remove="" onClick={() => void actions.remove(fact)}>
          {translate('your_vuzez.memory.remove')}
        </Button>
      </span>
    </li>
  )
}

const Unsaved = ({ id }: { id: string }) =>
  useKeptText(fieldOf(id)).text && <small data-memory-unsaved="">{translate('editor.unsaved')}</small>

interface BegunRowProps {
  /** Of the fact that the words are about; `newFact` for one that isn't there yet. */
  id: string
  /** It is there, but somebody is asked about it. */
  isKnown: boolean
  onEdit(id: string): void
}

/** Words that aren't saved and whose fact has no row. It may be forgotten: saved, they bring it back. */
export function BegunRow({ id, isKnown, onEdit }: BegunRowProps): ReactNode {
  const words = useId()
  const begun = useKeptText(fieldOf(id))
  const isNew = id === newFact
  const memory = useToldFact(isKnown || isNew || !begun.text ? null : id, 0)
  // One about another folder has its row there.
  if (!begun.text || !(isKnown || isNew || factIn(memory, id) === null)) return null

  return (
    <li ref={passFocusOn} className={styles.fact} data-memory-begun={id}>
      <span className={styles.words}>
        <span id={words} dir="auto">
          {begun.text}
        </span>
        <small>{translate('editor.unsaved')}</small>
      </span>
      <Button variant="ghost" data-size="compact" aria-describedby={words} onClick={() => onEdit(id)}>
        {translate('your_vuzez.memory.edit')}
      </Button>
    </li>
  )
}
