/*
 * Draws the row of controls over the list of artifacts: whose they are, a search, the kinds and
 * the layout. It holds no state. Each control shows what `filter` or `layout` says and hands a new
 * value up, and the owner renders the row again with it. A change of the filter is a copy of the
 * whole one with a single part replaced, so a search survives a change of kinds and the other way
 * round.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { FilterIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuCheckboxItem, MenuDivider, MenuItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import type { ArtifactKind, ArtifactLayout } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import styles from './artifacts.module.css'
import { ARTIFACT_KINDS, type ArtifactFilter, artifactScopes } from './items.ts'

interface ArtifactControlsProps {
  /** Those that one can choose from. */
  offered: ReadonlySet<ArtifactKind>
  /** Some are somebody else's. */
  hasShared: boolean
  /** How many there are after the filter. */
  count: number | undefined
  filter: ArtifactFilter
  onFilter(filter: ArtifactFilter): void
  layout: ArtifactLayout
  setLayout(layout: ArtifactLayout): void
}

export function ArtifactControls(props: ArtifactControlsProps): ReactNode {
  const { offered, hasShared, count, filter, onFilter, layout, setLayout } = props
  const { kinds } = filter
  const word = translate('artifacts.filter')

  function choose(kind: ArtifactKind, on: boolean) {
    // A new Set each time, as the old one belongs to the owner's state and React wouldn't notice a
    // change inside it. With {document}, switching report on gives {document, report}; switching
    // document off then leaves {report}.
    onFilter({ ...filter, kinds: new Set([...[...kinds].filter((other) => other !== kind), ...(on ? [kind] : [])]) })
  }

  // A scope that isn't set is shown as 'all'. The menu also lists chosen kinds that are no longer
  // offered, or they could not be unticked one by one. It stays open on a click so that several
  // kinds can be picked, and its button carries their number once there are some.
  return (
    <div className={styles.controls}>
      {hasShared && (
        <SegmentedControl
          aria-label={translate('artifacts.scope')}
          value={filter.scope ?? 'all'}
          options={artifactScopes.map((scope) => ({ value: scope, label: translate(`artifacts.scope.${scope}`) }))}
          onValueChange={(scope) => onFilter({ ...filter, scope })}
        />
      )}
      <SearchField
        size="small"
        className={styles.search}
        label={translate('artifacts.search')}
        placeholder={translate('artifacts.search')}
        value={filter.query}
        onValueChange={(query) => onFilter({ ...filter, query })}
        count={count}
        status=""
      />
      <Menu
        align="end"
        trigger={
          <Button variant="ghost" data-size="compact">
            <FilterIcon size={14} />
            {kinds.size > 0 ? `${word} · ${kinds.size}` : word}
          </Button>
        }
      >
        <MenuSection label={translate('artifacts.filter.kinds')}>
          {ARTIFACT_KINDS.filter((kind) => offered.has(kind) || kinds.has(kind)).map((kind) => (
            <MenuCheckboxItem
              key={kind}
              label={translate(`artifacts.kind.${kind}`)}
              checked={kinds.has(kind)}
              onCheckedChange={(on) => choose(kind, on)}
              closeOnClick={false}
            />
          ))}
        </MenuSection>
        {kinds.size > 0 && (
          <>
            <MenuDivider />
            <MenuItem
              label={translate('artifacts.filter.clear')}
              onClick={() => onFilter({ ...filter, kinds: new Set() })}
            />
          </>
        )}
      </Menu>
      <SegmentedControl
        aria-label={translate('artifacts.view')}
        value={layout}
        options={[
          { value: 'grid', label: translate('artifacts.view.grid') },
          { value: 'list', label: translate('artifacts.view.list') },
        ]}
        onValueChange={setLayout}
      />
    </div>
  )
}
