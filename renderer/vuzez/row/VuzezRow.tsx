/** The Vuzez in the sidebar: how it is doing, and the way to it, or to those that wait for the person. */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import type { VuzezMark } from '#renderer/foundation/thread/types.ts'
import { ContextMenu } from '#renderer/kit/menu/Menu.tsx'
import { sessionRowStyles } from '#renderer/sidebar/styles.ts'
import { DotPet } from '#renderer/vuzez/creature/DotPet.tsx'
import { type NeedItem, NeedsMenu } from './NeedsMenu.tsx'
import styles from './row.module.css'
import { VuzezCaption } from './VuzezCaption.tsx'

interface RowProps {
  name: string
  /** What it is doing, for people. */
  caption: string
  mark: VuzezMark | null
  /** More, for its tooltip. */
  description?: string | undefined
  unread?: number
  /** Where a press leads: "list" are all that wait. */
  target: 'home' | 'job' | 'list'
  needs?: readonly NeedItem[]
  onOpen(): void
  onChoose(id: string): void
  /** Only the creature. */
  collapsed?: boolean
  /** Its own conversation is the open one. */
  current?: boolean
}

export interface VuzezRowProps extends RowProps {
  /** For the second mouse button. */
  menu?: ReactNode
}

export function VuzezRow({ menu, ...row }: VuzezRowProps) {
  return menu ? (
    <ContextMenu menu={menu}>
      <RowButton {...row} />
    </ContextMenu>
  ) : (
    <RowButton {...row} />
  )
}

function RowButton(props: RowProps & Omit<ComponentPropsWithRef<'button'>, keyof RowProps>) {
  const { name, caption, mark, description, unread = 0, target, needs = [], ...more } = props
  const { onOpen, onChoose, collapsed = false, current = false, ...button } = more
  const opensList = target === 'list' && needs.length > 0
  // What is said in the row must matter to the person.
  const isTold = mark === 'lantern' || mark === 'danger' || (mark === null && unread > 0)

  const trigger = (
    <button
      type="button"
      {...button}
      className={collapsed ? styles.small : joinClasses(sessionRowStyles.row, styles.row)}
      aria-label={translate('vuzez.label', { name, caption })}
      aria-description={description}
      aria-current={current ? 'page' : undefined}
      onClick={opensList ? undefined : onOpen}
      data-vuzez-target={target}
      data-vuzez-mark={mark ?? undefined}
      data-primary={collapsed ? undefined : ''}
      data-ring="inside"
    >
      <DotPet size={collapsed ? 20 : 18} decorative />
      {!collapsed && (
        <>
          <span className="cut">{name}</span>
          {isTold && <VuzezCaption caption={caption} mark={mark} className={styles.saying} />}
          {unread > 0 && (
            <span aria-hidden className={styles.unread}>
              {formatNumber(unread)}
            </span>
          )}
        </>
      )}
    </button>
  )
  const tooltip = (
    <span className={styles.tooltip}>
      {collapsed && <span>{name}</span>}
      <VuzezCaption caption={caption} mark={mark} />
      {description && <span>{description}</span>}
    </span>
  )
  const label = translate('state.with', {
    state: translate('state.needs_you'),
    what: translatePlural('vuzez.jobs', needs.length),
  })
  const side = collapsed ? 'right' : 'bottom'
  return <NeedsMenu {...{ trigger, tooltip, label, side, onChoose }} items={needs} isOn={opensList} />
}
