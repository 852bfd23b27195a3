/** Where to look: everything, what is recommended, agent programs, or one provider. */
import type { ReactNode } from 'react'
import type { PickerScope } from '#renderer/composer/models/list/sections.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { ProviderMark } from './PickerRows.tsx'
import styles from './picker.module.css'
import type { PickerView } from './view.ts'

/**
 * The rail keeps no state: what it shows comes in with the view, and each press goes out through a
 * callback.
 */
interface PickerRailProps {
  view: PickerView
  hasAgents: boolean
  includeHidden: boolean
  /** `clears`: what was typed goes. */
  onScope(scope: PickerScope, clears?: boolean): void
  onIncludeHidden(): void
  /**
   * Undefined leaves out the button that adds a provider.
   */
  onConnect: (() => void) | undefined
}

/**
 * Draws one place for each scope that buildPickerSections knows, so the names used here must be
 * the ones it tests for.
 */
export function PickerRail({ view, hasAgents, includeHidden, onScope, onIncludeHidden, onConnect }: PickerRailProps) {
  const { scope, isSearching, providers, hiddenCount } = view
  // What all places share. The scope is both the mark of the chosen place and the value sent on a
  // press.
  const place = (own: PickerScope, clears?: boolean) => ({
    scope: own,
    isChosen: scope === own,
    // Agents and providers pass true, since a typed text would win over the scope and the press
    // would seem to do nothing. 'all' and 'recommended' pass nothing.
    onClick: () => onScope(own, clears),
  })
  // Two things go while one searches: the recommended place, because a query ignores the scope,
  // and the switch for hidden models, because a search finds those anyway.
  return (
    // biome-ignore lint/a11y/useSemanticElements: buttons that belong together, and no fields of a form
    <div role="group" aria-label={translate('model.providers')} className={`scroll ${styles.rail}`} data-model-rail="">
      <Place {...place('all')} label={translate('model.all_providers')} count={view.total} />
      {!isSearching && view.hasRecommended && (
        <Place
          {...place('recommended')}
          label={translate('question.recommended')}
          title={translate('model.provider_default')}
        />
      )}
      {hasAgents && (
        <Place {...place('agents', true)} label={translate('model.coding_agents')} count={view.agentCount} />
      )}
      {providers.length > 0 && <h3 className={styles.heading}>{translate('model.api_models')}</h3>}
      {providers.map(({ provider, label, count }) => (
        <Place
          key={provider.key}
          {...place(provider.key, true)}
          {...{ label, count }}
          title={provider.name}
          mark={<ProviderMark provider={provider} />}
        />
      ))}
      {!isSearching && hiddenCount > 0 && (
        <button
          type="button"
          className={styles.place}
          aria-pressed={includeHidden}
          data-ring="inside"
          data-model-show-hidden=""
          onClick={onIncludeHidden}
        >
          {includeHidden ? translate('model.hide_muted') : translate('model.show_hidden', { n: hiddenCount })}
        </button>
      )}
      {onConnect && (
        <button type="button" className={styles.place} data-ring="inside" data-model-connect="" onClick={onConnect}>
          <PlusIcon size={14} />
          <span className="cut">{translate('model.add_provider')}</span>
        </button>
      )}
    </div>
  )
}

interface PlaceProps {
  scope: PickerScope
  isChosen: boolean
  label: string
  /**
   * Falls back to the label, so a name cut short can be read in full.
   */
  title?: string
  mark?: ReactNode
  /**
   * Left out, no number is drawn. A 0 is a count and does show.
   */
  count?: number
  onClick(): void
}

/**
 * A toggle button: the chosen place is marked by aria-pressed, and the scope is put on the element
 * as data.
 */
const Place = ({ scope, isChosen, label, title = label, mark, count, onClick }: PlaceProps) => (
  <button
    type="button"
    className={styles.place}
    title={title}
    aria-pressed={isChosen}
    data-ring="inside"
    data-model-scope={scope}
    onClick={onClick}
  >
    {mark}
    <span className="cut">{label}</span>
    {count !== undefined && <CountTicker value={count} max={999} className={styles.count!} />}
  </button>
)
