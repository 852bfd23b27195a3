/** The list of all work: in groups, or as one. */
import { type ReactNode, useMemo } from 'react'
import { groupWorkBoardItems, WORK_BOARD_GROUPS, type WorkBoardItem } from '#renderer/foundation/fleet/work.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { GroupMark, workGroupLabel } from './marks.tsx'
import type { WorkPreferences } from './preferences.ts'
import styles from './work.module.css'

interface BoardProps {
  items: readonly WorkBoardItem[]
  /**
   * `collapsed` names the closed groups, so a group that isn't in it is open.
   */
  preferences: Pick<WorkPreferences, 'grouping' | 'collapsed' | 'toggleGroup'>
  /**
   * The results go straight into a list, so each element has to bring its own key.
   */
  drawRow(item: WorkBoardItem): ReactNode
}

/**
 * The first heading is for the title, the other four for the fact cells, in the order in which
 * `AccountRow` lists its facts. The text keys also serve as React keys and may not repeat.
 */
const columns = [
  'sessions.title',
  'projects.composer.repository',
  'workspace.open.pull_label',
  'work.ports',
  'overview.environment',
] as const

/**
 * Flat draws the items in the order they were given. Grouped draws a section for each entry of
 * `WORK_BOARD_GROUPS`, including those without items, so every group can still be opened and
 * closed.
 */
export function WorkBoard({ items, preferences, drawRow }: BoardProps): ReactNode {
  const { grouping, collapsed, toggleGroup } = preferences
  // Runs in flat mode too, since a hook may not be called conditionally. It is done again only for
  // a new `items` array, so the caller must replace the array and not change it in place.
  const groups = useMemo(() => groupWorkBoardItems(items), [items])
  return (
    <>
      <div aria-hidden className={styles.columns} data-flat={grouping === 'flat' ? '' : undefined}>
        {columns.map((name) => (
          <span key={name}>{translate(name)}</span>
        ))}
      </div>
      {grouping === 'flat' ? (
        <ol aria-label={translate('sessions.title')}>{items.map(drawRow)}</ol>
      ) : (
        WORK_BOARD_GROUPS.map((group) => {
          const isOpen = !collapsed.has(group)
          // Counted whether or not the group is open, so a closed group still tells how much it
          // holds.
          const { length } = groups[group]
          return (
            <section
              key={group}
              className={styles.group}
              data-work-group={group}
              data-empty={isOpen && length === 0 ? '' : undefined}
            >
              <h2>
                <button type="button" data-ring="inside" aria-expanded={isOpen} onClick={() => toggleGroup(group)}>
                  <GroupMark heading group={group} />
                  {workGroupLabel(group)}
                  {length > 0 && <span className={styles.count}>{formatNumber(length)}</span>}
                  {isOpen ? <ChevronDownIcon size={12} /> : <ChevronRightIcon size={12} />}
                </button>
              </h2>
              {isOpen && length === 0 && <p className="cut">{translate('work.group.empty')}</p>}
              {isOpen && length > 0 && <ol aria-label={workGroupLabel(group)}>{groups[group].map(drawRow)}</ol>}
            </section>
          )
        })
      )}
    </>
  )
}
