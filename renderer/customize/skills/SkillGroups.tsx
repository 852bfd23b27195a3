import { type ReactNode, useState } from 'react'
import { SKILL_GROUPS, type Skill } from '#renderer/apps/skills/groups.ts'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { SkillRow } from './SkillRow.tsx'
import styles from './skills.module.css'

interface SkillGroupsProps {
  rows: readonly Skill[]
  search: string
  selected: string | null
  needsReview(row: Skill): boolean
  onSelect(row: Skill): void
  onSwitch(row: Skill, enabled: boolean): Promise<boolean>
  onReset(): void
}

const isFound = ({ name, label, description }: Skill, query: string) =>
  [name, label, description].some((text) => text.toLowerCase().includes(query))

export function SkillGroups(props: SkillGroupsProps): ReactNode {
  const { rows, search, selected, needsReview, onSelect, onSwitch, onReset } = props
  const [showsBuiltIn, setShowsBuiltIn] = useState(false)
  const query = search.trim().toLowerCase()
  const found = rows.filter((row) => isFound(row, query))

  if (found.length === 0) {
    return (
      <div role="status" className={styles.none}>
        {translate('skills.none_found')}
        {query && (
          <Button variant="ghost" onClick={onReset}>
            {translate('sessions.reset_filters')}
          </Button>
        )}
      </div>
    )
  }
  return SKILL_GROUPS.map((group) => {
    const members = found.filter((row) => row.group === group)
    if (members.length === 0) return null
    const toReview = members.filter(needsReview).length
    const folds = group === 'built_in' && !query
    const shows = !folds || showsBuiltIn || members.some(({ name }) => name === selected)
    return (
      <ListSection
        key={group}
        title={translate(`skills.group.${group}`)}
        count={members.length}
        line={group === 'other_apps' ? translate('skills.other_apps_line') : undefined}
        aside={toReview > 0 && <ToReview count={toReview} />}
      >
        {folds && (
          <Button
            variant="ghost"
            className={styles.fold}
            aria-expanded={showsBuiltIn}
            onClick={() => setShowsBuiltIn(!showsBuiltIn)}
          >
            {showsBuiltIn ? translate('skills.hide_built_in') : translatePlural('skills.show_built_in', members.length)}
            {showsBuiltIn ? <ChevronUpIcon size={12} /> : <ChevronDownIcon size={12} />}
          </Button>
        )}
        {shows && (
          <ul>
            {members.map((row) => (
              <SkillRow
                key={row.name}
                row={row}
                selected={row.name === selected}
                review={needsReview(row)}
                onSelect={() => onSelect(row)}
                onSwitch={(enabled) => onSwitch(row, enabled)}
              />
            ))}
          </ul>
        )}
      </ListSection>
    )
  })
}

const ToReview = ({ count }: { count: number }) => (
  <StatusLine
    state="needs-you"
    word={translate('state.with', {
      state: translate('state.needs_you'),
      what: translatePlural('skills.review_n', count),
    })}
  />
)
