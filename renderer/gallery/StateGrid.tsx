/** A table of controls: a row for each, a column for each of its states. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { markForcedControl } from './forcedStates.ts'
import styles from './gallery.module.css'

export const GALLERY_STATES = ['default', 'hover', 'pressed', 'focus', 'disabled', 'loading'] as const

export type GalleryState = (typeof GALLERY_STATES)[number] | 'error'

/** The states that a control is told of. The others are forced on it from outside. */
export interface ToldStates {
  disabled: boolean
  loading: boolean
  /** What is wrong. */
  error: string | undefined
}

export interface StateGridRow {
  name: string
  /** Not every control has these two. */
  has?: readonly ('loading' | 'error')[]
  draw(states: ToldStates): ReactNode
}

function drawIn(state: GalleryState, { has = [], draw }: StateGridRow): ReactNode {
  if ((state === 'loading' || state === 'error') && !has.includes(state)) return null
  const error = state === 'error' ? translate('gallery.sample.error') : undefined
  return draw({ disabled: state === 'disabled', loading: state === 'loading', error })
}

interface StateGridProps {
  rows: readonly StateGridRow[]
  states?: readonly GalleryState[]
}

export const StateGrid = ({ rows, states = GALLERY_STATES }: StateGridProps): ReactNode => (
  <div className={styles.sideways}>
    <table className={styles.states}>
      <thead>
        <tr>
          <td />
          {states.map((state) => (
            <th key={state} scope="col">
              {translate(`gallery.state.${state}`)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row) => (
          <tr key={row.name} data-gallery-row={row.name}>
            <th scope="row" className={styles.caption}>
              {row.name}
            </th>
            {states.map((state) => (
              <td key={state}>
                <ForcedStateCell state={state}>{drawIn(state, row)}</ForcedStateCell>
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
)

/** Only the control at rest can be used: the others would leave the state that they are there to show. */
export function ForcedStateCell({ state, children }: { state: GalleryState; children: ReactNode }): ReactNode {
  const wrapper = useRef<HTMLDivElement>(null)
  const forced = state === 'hover' || state === 'pressed' || state === 'focus' ? state : undefined
  useLayoutEffect(() => {
    if (forced && wrapper.current) markForcedControl(wrapper.current, forced)
  })
  if (children === null) {
    return (
      <span aria-hidden className={styles.nothing}>
        —
      </span>
    )
  }
  return (
    <div ref={wrapper} className={styles.cell} data-force={forced} inert={state !== 'default'}>
      {children}
    </div>
  )
}
