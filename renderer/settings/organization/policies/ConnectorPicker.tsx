/** The connectors that people may add. What saves the choice floats over the lower edge of the list. */
import { type ReactNode, useState } from 'react'
import { NAMED_CONNECTORS } from '#core/records/connectorCatalog.ts'
import { catalogSummary } from '#renderer/customize/connectors/add/catalog.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox, CheckboxGroup } from '#renderer/kit/choice/Checkbox.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from '#renderer/settings/organization/organization.module.css'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { connectorLabel } from './summary.ts'

/** The switch above it stays, whatever becomes of the choice. */
const handsFocusInRow = handsFocusWithin('[data-setting]', '[role="switch"]')

/**
 * The caller owns the choice and the saving; the picker itself keeps nothing but the search text.
 * Every change goes out through `onSelect` and comes back as new `ids`.
 */
interface ConnectorPickerProps {
  /**
   * The whole choice, including ids that the catalog doesn't know. When it is empty, a warning is
   * shown and saving is disabled.
   */
  ids: readonly string[]
  /** Null: it is as it was saved. */
  state: 'dirty' | 'stale' | null
  /**
   * Stops changes and saving, but not Cancel, which waits for `isSaving` alone. So a choice can be
   * dropped even while it can't be saved.
   */
  disabled: boolean
  isSaving: boolean
  /**
   * A list replaces the whole choice, it isn't added to it. Null drops the choice and goes back to
   * what is saved.
   */
  onSelect(ids: readonly string[] | null): void
  onSave(): void
}

/**
 * The shape that catalog entries and made-up ones share, so that search and list treat them alike.
 */
interface Entry {
  id: string
  name: string
  category: string
  summary: string
}

export function ConnectorPicker(props: ConnectorPickerProps): ReactNode {
  const { ids, state, disabled, isSaving, onSelect, onSave } = props
  const [query, setQuery] = useState('')
  // A policy may allow ids that aren't in the catalog. They need rows of their own, or they would
  // be part of the choice without being seen, and nobody could untick them. Such a row lasts as
  // long as its id is in `ids`.
  const others = ids.filter((id) => !NAMED_CONNECTORS.some((entry) => entry.id === id))
  // With saved ids of one catalog connector and 'acme-tool', the list is the whole catalog
  // followed by one row for 'acme-tool', which shows its label as the name and its id as the
  // summary.
  const entries: Entry[] = [
    ...NAMED_CONNECTORS,
    ...others.map((id) => ({ id, name: connectorLabel(id), category: 'dev', summary: id })),
  ]
  // An empty search gives '', which every string includes, so all entries are found. It also keeps
  // the number of hits out of the search field's status.
  const words = query.trim().toLowerCase()
  // The fields are joined by spaces and searched as one text. The query isn't split: several words
  // have to stand next to each other in that order to match.
  const found = entries.filter((entry) =>
    [entry.name, entry.id, entry.category, catalogSummary(entry)].join(' ').toLowerCase().includes(words),
  )
  return (
    <div className={styles.allowed} data-org-connector-picker="">
      {ids.length === 0 && <Notice tone="warning" title={translate('org.policy.connectors.empty_warning')} />}
      <div className={styles.sift}>
        <SearchField
          label={translate('org.policy.connectors.search')}
          placeholder={translate('org.policy.connectors.search')}
          value={query}
          onValueChange={setQuery}
          status={words && found.length}
        />
        <Button
          variant="ghost"
          data-size="compact"
          disabled={disabled}
          focusableWhenDisabled
          onClick={() => onSelect(NAMED_CONNECTORS.map(({ id }) => id))}
        >
          {translate('org.policy.connectors.select_all')}
        </Button>
        <Button
          variant="ghost"
          data-size="compact"
          disabled={disabled || ids.length === 0}
          focusableWhenDisabled
          onClick={() => onSelect([])}
        >
          {translate('org.policy.connectors.clear')}
        </Button>
      </div>
      <CheckboxGroup
        className={styles.connectors}
        legend={<span className={classes.unseen}>{translate('org.policy.connectors.picker_legend')}</span>}
        value={ids}
        disabled={disabled}
        onValueChange={onSelect}
      >
        {found.map((entry) => (
          <Checkbox key={entry.id} value={entry.id} label={entry.name} description={catalogSummary(entry)} />
        ))}
      </CheckboxGroup>
      {state && (
        <div ref={handsFocusInRow} className={`glass ${styles.unsaved}`}>
          {state === 'stale' && <span role="status">{translate('org.refused.changed')}</span>}
          <Button
            variant="ghost"
            disabled={isSaving}
            focusableWhenDisabled
            onClick={() => {
              // Null makes the caller forget the choice, and this bar goes once `state` is null
              // again. The search is emptied too, so the saved choice is seen in the full list.
              onSelect(null)
              setQuery('')
            }}
          >
            {translate('action.cancel')}
          </Button>
          <Button
            variant="primary"
            disabled={disabled || state === 'stale' || ids.length === 0}
            focusableWhenDisabled
            loading={isSaving}
            onClick={onSave}
          >
            {translate('org.usage.save')}
          </Button>
        </div>
      )}
    </div>
  )
}
