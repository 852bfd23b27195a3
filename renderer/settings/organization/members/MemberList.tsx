/** However many members there are, only those in sight are drawn, and whoever has the keyboard. */
import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual'
import { type FocusEvent, type ReactNode, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import styles from '#renderer/settings/organization/organization.module.css'
import type { OrgMember } from '#renderer/settings/organization/records.ts'
import type { OrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { MemberRow } from './MemberRow.tsx'

interface MemberListProps {
  members: readonly OrgMember[]
  change: OrgChange['change']
  onRemove(member: OrgMember): void
}

/** In px, as `--size-session-row` has it. */
const rowHeight = 44

/**
 * The page scrolls, not the list, so the virtualizer has to watch this ancestor. Null before the
 * list is mounted.
 */
const pageAround = (list: HTMLElement | null) => list?.closest<HTMLElement>('[data-settings-page]') ?? null

export function MemberList({ members, change, onRemove }: MemberListProps): ReactNode {
  const list = useRef<HTMLUListElement>(null)
  /** How far down the page it begins. */
  const [start, setStart] = useState(0)
  /** Whoever gets another role goes to another place. */
  const [focusedId, setFocusedId] = useState<string>()
  // -1 when nobody had the focus yet, or when that member has left the list.
  const focused = useMemo(() => members.findIndex(({ userId }) => userId === focusedId), [members, focusedId])

  useLayoutEffect(() => {
    const page = pageAround(list.current)
    // The distance within the scrolled content, whatever the scroll position: a list at 300, a
    // page at 100 and 50 scrolled give 300 - 100 + 50 = 250. It is measured once, after mounting.
    if (page) setStart(list.current!.getBoundingClientRect().top - page.getBoundingClientRect().top + page.scrollTop)
  }, [])

  const virtual = useVirtualizer({
    count: members.length,
    getScrollElement: () => pageAround(list.current),
    estimateSize: () => rowHeight,
    // By person, not by index, so a row keeps its element and its focus when the order changes.
    getItemKey: (at) => members[at]!.userId,
    overscan: 10,
    scrollMargin: start,
    initialRect: { width: 0, height: 20 * rowHeight },
    rangeExtractor: useCallback(
      (range: Range) => {
        const shown = defaultRangeExtractor(range)
        // If the focused row were taken out of the page, the keyboard focus would be lost with it.
        const isAway = focused >= 0 && focused < range.count && !shown.includes(focused)
        // The indexes must stay in ascending order: 20 to 40 in sight and 3 focused give 3, 20, 21
        // and so on.
        return isAway ? [...shown, focused].sort((a, b) => a - b) : shown
      },
      [focused],
    ),
  })

  // Focus events bubble in React, so one handler serves all the rows. Nothing resets the id on
  // blur: the last focused row stays drawn.
  function follow({ target }: FocusEvent) {
    const row = target.closest<HTMLElement>('[data-org-member]')
    if (row) setFocusedId(row.dataset.orgMember)
  }
  // `top` includes the scroll margin, while the rows are placed from the list's own top. With a
  // start of 250 the fourth row is at 250 + 3 × 44 = 382, and so gets 132.
  return (
    <ul ref={list} className={styles.people} style={{ height: virtual.getTotalSize() }} onFocus={follow}>
      {virtual.getVirtualItems().map(({ index, key, start: top }) => (
        <MemberRow
          key={key}
          member={members[index]!}
          top={top - start}
          place={index + 1}
          of={members.length}
          {...{ change, onRemove }}
        />
      ))}
    </ul>
  )
}
