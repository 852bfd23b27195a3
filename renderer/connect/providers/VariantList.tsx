import { type ReactNode, useState } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import styles from '#renderer/connect/connect.module.css'
import { Step } from '#renderer/connect/dialog/Step.tsx'
import { useKeptHeight } from '#renderer/connect/rows.tsx'
import { compactSearchText } from '#renderer/foundation/engine/names.ts'
import { isProviderPickable, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { finds, isReachedInTwoWays, type ProviderGroup, providerSearchText, variantLabel } from './groups.ts'
import { ProviderRow } from './rows.tsx'

/** So many can be taken in at a glance. */
const withoutSearch = 5

interface VariantListProps {
  group: ProviderGroup
  current: string | null
  onPick(provider: EngineProvider): void
}

/** The forms of one provider: a person's key is for one of them. */
export function VariantList({ group, current, onPick }: VariantListProps): ReactNode {
  const [search, setSearch] = useState('')
  const isSearching = compactSearchText(search) !== ''
  const list = useKeptHeight(isSearching)
  const found = group.members.filter((provider) =>
    finds(search, `${variantLabel(provider, group)} ${providerSearchText(provider)}`),
  )

  function pickOnly() {
    const [only, ...others] = found
    if (only && others.length === 0 && isProviderPickable(only, current)) onPick(only)
  }

  return (
    <Step>
      {isReachedInTwoWays(group) && (
        <p className={styles.line}>{translate('connect.api.line', { provider: group.name })}</p>
      )}
      {group.members.length > withoutSearch && (
        <SearchField
          marker="variant-search"
          label={translate('connect.search')}
          placeholder={translate('connect.search')}
          value={search}
          onValueChange={setSearch}
          onSubmit={pickOnly}
          count={isSearching ? found.length : undefined}
        />
      )}
      <div ref={list} className={styles.list} data-variant-list="">
        {found.map((provider) => (
          <ProviderRow
            key={routeIdOf(provider)}
            label={variantLabel(provider, group)}
            {...{ provider, current, onPick }}
          />
        ))}
        {found.length === 0 && <p className={styles.line}>{translate('connect.no_providers')}</p>}
      </div>
    </Step>
  )
}
