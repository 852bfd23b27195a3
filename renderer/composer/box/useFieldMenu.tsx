/**
 * A list of what the word at the caret can become. The focus stays in the field, which points at the active row, and
 * hands over the keys that the list wants.
 */
import { type ComponentProps, type ReactNode, type RefObject, useId, useLayoutEffect, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { type FieldKey, hasModifier } from './fieldKeys.ts'
import styles from './menu.module.css'

export interface FieldMenuNeeds {
  draft: string
  /** The caret goes to the end unless it is said. */
  setDraft(text: string, caret?: number): void
  field: RefObject<HTMLTextAreaElement | null>
  disabled: boolean
}

export interface MenuRow {
  key: string
  content: ReactNode
  /** Marks of the row. */
  props: ComponentProps<'div'> & Record<`data-${string}`, string | undefined>
  pick(): void
}

interface FieldMenuOptions {
  kind: 'mention' | 'slash'
  field: RefObject<HTMLTextAreaElement | null>
  /** What was typed to get these rows: with another one the first row is active again. */
  query: string | null
  /** None while it is closed. */
  count: number
  dismiss(): void
}

export function useFieldMenu({ kind, field, query, count, dismiss }: FieldMenuOptions) {
  const id = useId()
  const [place, setPlace] = useState({ query, index: 0 })
  if (place.query !== query) setPlace({ query, index: 0 })
  const active = Math.max(0, Math.min(place.index, count - 1))
  const activate = (index: number) => setPlace({ query, index })
  const activeId = count > 0 ? `${id}-${active}` : null

  useLayoutEffect(() => {
    const own = field.current
    if (!own || !activeId) return
    const marks = { controls: id, autocomplete: 'list', activedescendant: activeId }
    for (const [name, value] of Object.entries(marks)) own.setAttribute(`aria-${name}`, value)
    document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' })
    return () => {
      // The other menu may have taken over.
      if (own.getAttribute('aria-controls') !== id) return
      for (const name of Object.keys(marks)) own.removeAttribute(`aria-${name}`)
    }
  }, [field, id, activeId])

  /** Moving and closing; answers whether the key was one of those. */
  function takeKey(event: FieldKey): boolean {
    if (count === 0) return false
    const { key } = event
    if (key === 'ArrowDown') activate((active + 1) % count)
    else if (key === 'ArrowUp') activate((active + count - 1) % count)
    else if (key === 'Home' && !hasModifier(event)) activate(0)
    else if (key === 'End' && !hasModifier(event)) activate(count - 1)
    else if (key === 'Escape') dismiss()
    else return false
    return true
  }

  const draw = (title: string, rows: readonly MenuRow[]) => (
    <div className={styles.anchor} data-slash-anchor="">
      <div
        id={id}
        role="listbox"
        tabIndex={0}
        aria-label={title}
        className={joinClasses(classes.overlay, 'scroll', styles.menu)}
        {...{ [`data-${kind}-menu`]: '' }}
        onMouseDown={(event) => event.preventDefault()}
      >
        <div aria-hidden className={styles.header} {...{ [`data-${kind}-header`]: '' }}>
          {title}
          <CountTicker value={rows.length} max={999} />
        </div>
        {rows.map(({ key, content, props, pick }, index) => (
          // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus and hears the keys
          // biome-ignore lint/a11y/useKeyWithClickEvents: the same
          <div
            key={key}
            id={`${id}-${index}`}
            role="option"
            aria-selected={index === active}
            data-highlighted={index === active ? '' : undefined}
            className={joinClasses(classes.action, styles.option)}
            {...props}
            onMouseMove={() => index !== active && activate(index)}
            onClick={pick}
          >
            {content}
          </div>
        ))}
      </div>
    </div>
  )

  return { active, takeKey, draw }
}
