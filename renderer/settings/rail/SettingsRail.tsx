/** The way through the settings: a search, and their pages. */
import type { ReactNode, RefObject } from 'react'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, InputClear, InputGroup } from '#renderer/kit/field/Input.tsx'
import { CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker, formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import type { SettingsPage } from '#renderer/settings/catalogue/settingsPage.ts'
import { FeedbackTrigger } from '#renderer/shell/feedback/FeedbackTrigger.tsx'
import { sessionRowStyles as rows } from '#renderer/sidebar/styles.ts'
import { FIND } from './findKey.ts'
import styles from './rail.module.css'

interface SettingsRailProps {
  query: string
  onQueryChange(query: string): void
  searchRef: RefObject<HTMLInputElement | null>
  pages: readonly SettingsPage[]
  current: SettingsPage['id'] | null
  /** How many rows of each page the search has found; null without a search. */
  counts: ReadonlyMap<string, number> | null
  onGo(page: SettingsPage['id']): void
}

export function SettingsRail({ pages, current, counts, onGo, ...search }: SettingsRailProps): ReactNode {
  return (
    <nav aria-label={translate('settings.title')} className={styles.rail}>
      <Find {...search} />
      <div className={`${styles.pages} scroll`} data-settings-rail-group="settings">
        <h2>{translate('settings.title')}</h2>
        {pages.map(({ id, icon: Icon }) => {
          const name = translate(`settings.page.${id}`)
          const count = counts?.get(id) ?? 0
          return (
            <button
              key={id}
              type="button"
              title={name}
              className={rows.row}
              aria-current={id === current ? 'page' : undefined}
              data-settings-nav={id}
              data-dim={counts && count === 0 ? 'true' : undefined}
              data-ring="inside"
              onClick={() => onGo(id)}
            >
              <Icon />
              <span className="cut">{name}</span>
              {count > 0 && (
                <span className={rows.end}>
                  <CountTicker value={count} />
                  <span className="unseen">{formatCount(count)}</span>
                </span>
              )}
            </button>
          )
        })}
      </div>
      <FeedbackTrigger className={`${rows.row} ${styles.feedback}`} />
    </nav>
  )
}

function Find({ query, onQueryChange, searchRef }: Pick<SettingsRailProps, 'query' | 'onQueryChange' | 'searchRef'>) {
  return (
    <div className={styles.find}>
      <InputGroup className={fields.box}>
        <SearchIcon size={14} />
        <Input
          ref={searchRef}
          value={query}
          onValueChange={onQueryChange}
          placeholder={translate('settings.search')}
          aria-label={translate('settings.search')}
          aria-keyshortcuts={keyBindingKeyNames(FIND, isMac)}
          autoComplete="off"
          spellCheck={false}
          data-settings-search=""
        />
        {query === '' && (
          <span aria-hidden className="key">
            {formatKeyBinding(FIND, isMac)}
          </span>
        )}
        <InputClear aria-label={translate('ui.search.clear')} className={fields.clear} data-settings-search-clear="">
          <CloseIcon size={14} />
        </InputClear>
      </InputGroup>
    </div>
  )
}
