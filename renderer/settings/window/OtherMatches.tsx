/*
 * Shows search results that aren't rows of a settings page, gathered into one titled card per
 * group. A click passes the entry's target to `onGo`, and the caller does the navigating.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { CardActionRow, SettingsPageHeader, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import type { SettingsSearchEntry } from '#renderer/shell/pieces/settings/search.ts'
import type { SettingsGoal } from './context.ts'

interface OtherMatchesProps {
  entries: readonly SettingsSearchEntry[]
  onGo(goal: SettingsGoal): void
}

/** What a search has found beside rows. */
export function OtherMatches({ entries, onGo }: OtherMatchesProps): ReactNode {
  // A Set keeps the order of first appearance, so entries of the groups b, a, b give the cards b,
  // a. Each group stems from an entry, so `found` below has at least one, and the first gives the
  // card its title.
  const groups = [...new Set(entries.map(({ group }) => group))]
  return groups.map((group) => {
    const found = entries.filter((entry) => entry.group === group)
    return (
      <article key={group} aria-labelledby={`found-${group}`} data-settings-dynamic-search={group}>
        <SettingsPageHeader titleId={`found-${group}`} title={found[0]!.groupLabel} />
        <SettingsSection>
          {found.map(({ id, label, target }) => (
            // A label may be a text's key; any other text comes back as it is.
            <CardActionRow key={id} label={translate(label as TextKey)} onClick={() => onGo(target as SettingsGoal)} />
          ))}
        </SettingsSection>
      </article>
    )
  })
}
