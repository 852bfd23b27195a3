/** The models of one provider, below its row. */
import { type ReactNode, useId, useState } from 'react'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { Person } from '#renderer/composer/models/list/byPerson.ts'
import {
  type ModelPreferences,
  toggleHiddenModel,
  togglePinnedModel,
  unhideProviderModels,
} from '#renderer/composer/models/list/preferences.ts'
import { FleetPoolPanel } from '#renderer/connect/slots.ts'
import { modelKey } from '#renderer/foundation/models/records.ts'
import { modelDetailsFromFacts } from '#renderer/foundation/page/modelDetails.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { EyeIcon, EyeOffIcon, PinIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import styles from './models.module.css'
import { keyOf } from './providers.ts'

/**
 * Eight models still go without a search field; the ninth brings it.
 */
const mostWithoutSearch = 8

/**
 * Made once for the module, so the ref stays the same function. One made during rendering would be
 * new each time, and React would detach and attach it again at each render.
 */
const handsFocusToDrawer = handsFocusWithin('[data-model-drawer]')
const handsFocusToModel = handsFocusWithin('[data-model]')

interface ModelDrawerProps {
  provider: EngineProvider
  /** Null while they are read. */
  models: readonly EngineModel[] | null
  /** The model of new conversations, if it is one of this provider's. */
  inUse: string | null
  /**
   * Pins and hidden models are changed for this person, while preferences is what the rows read
   * them from.
   */
  person: Person
  preferences: ModelPreferences
  onChoose(model: EngineModel): void
}

/**
 * Tells null from an empty list: null shows placeholders, while an empty array goes on to Models,
 * which says that there are none.
 */
export function ModelDrawer({ provider, models, ...row }: ModelDrawerProps): ReactNode {
  return (
    <div className={styles.inside} data-model-drawer="">
      <FleetPoolPanel provider={provider} open={false} />
      {models ? (
        <Models provider={provider} models={models} {...row} />
      ) : (
        <div role="status" aria-busy aria-label={translate('connect.loading_models')} className={styles.waiting}>
          <Skeleton height={20} />
          <Skeleton height={20} width="72%" />
        </div>
      )}
    </div>
  )
}

function Models({ provider, models, ...row }: ModelDrawerProps & { models: readonly EngineModel[] }) {
  // Kept in here and not in the drawer, so the search starts empty again whenever this component
  // is mounted anew.
  const [search, setSearch] = useState('')
  const { person, preferences } = row
  // The provider's part of each model's key. The count, the button that restores hidden models and
  // the rows must all use this same key, or they would speak of different models.
  const key = keyOf(provider)
  if (models.length === 0) return <p className={styles.none}>{translate('models.drawer_empty')}</p>

  // Counts over the full list and not over what the search finds, so the number on the button
  // doesn't change while someone types.
  const hidden = models.filter(({ id }) => preferences.hiddenModels.has(modelKey(key, id))).length
  // Also taken from the full list. Judged by the matches, the field would vanish under the typing
  // as soon as eight or fewer were left.
  const hasSearch = models.length > mostWithoutSearch
  const words = search.trim().toLowerCase()
  // Name and id are searched as one text with a blank between them, so a model without a name is
  // still found by its id. A blank search keeps the whole list.
  const found = models.filter(({ id, facts }) => `${facts?.name ?? ''} ${id}`.toLowerCase().includes(words))
  return (
    <>
      {(hasSearch || hidden > 0) && (
        <div className={styles.drawerHead}>
          {hasSearch && (
            <SearchField
              size="small"
              label={translate('models.search_models')}
              placeholder={translate('models.search_models')}
              value={search}
              onValueChange={setSearch}
            />
          )}
          {hidden > 0 && (
            <Button
              ref={handsFocusToDrawer}
              variant="ghost"
              data-size="compact"
              onClick={() => unhideProviderModels(person, key)}
            >
              {translate('models.restore_hidden', { n: hidden })}
            </Button>
          )}
        </div>
      )}
      {found.length > 0 ? (
        <ul aria-label={translate('customize.models')}>
          {found.map((model) => (
            <ModelRow key={model.id} modelKey={modelKey(key, model.id)} model={model} {...row} />
          ))}
        </ul>
      ) : (
        <p role="status" className={styles.none}>
          {translate('models.drawer_no_match')}
        </p>
      )}
    </>
  )
}

interface ModelRowProps extends Omit<ModelDrawerProps, 'provider' | 'models'> {
  /**
   * Kept whole, because onChoose takes the model itself and not just its id.
   */
  model: EngineModel
  modelKey: string
}

/**
 * The prop is renamed to key here so that it doesn't cover the imported modelKey function.
 */
function ModelRow({ model, modelKey: key, inUse, person, preferences, onChoose }: ModelRowProps) {
  const { id, facts } = model
  // A name of nothing but blanks falls back to the id too, which ?? would not do.
  const name = facts?.name?.trim() || id
  const isPinned = preferences.pinned.has(key)
  const isHidden = preferences.hiddenModels.has(key)
  // With inUse null no row is the default, and each offers to become it.
  const isDefault = id === inUse
  // Each button says what it does; which model it means, only who can't see the row has to hear.
  const described = useId()
  // A hidden model keeps its row, with a badge and a button to show it again. It can be the
  // default at the same time and then carries both badges. The default itself has no button to set
  // it, since choosing it again would change nothing.
  return (
    <li className={styles.model} data-model={id}>
      <span className={styles.name}>
        <span className="cut" id={described}>
          {name}
        </span>
        {isDefault && <small>{translate('models.default_badge')}</small>}
        {isHidden && <small>{translate('models.hidden_badge')}</small>}
      </span>
      <span className={styles.later}>
        {!isDefault && (
          <Button
            ref={handsFocusToModel}
            variant="ghost"
            data-size="compact"
            aria-describedby={described}
            onClick={() => onChoose(model)}
          >
            {translate('models.set_default')}
          </Button>
        )}
        <IconButton
          data-size="compact"
          label={translate(isHidden ? 'models.show_model' : 'models.hide_model')}
          icon={isHidden ? <EyeIcon size={14} /> : <EyeOffIcon size={14} />}
          aria-pressed={isHidden}
          aria-describedby={described}
          onClick={() => void toggleHiddenModel(person, key)}
        />
      </span>
      <small className="cut">{modelDetailsFromFacts(model)}</small>
      <IconButton
        data-size="compact"
        className={styles.pin}
        label={translate(isPinned ? 'model.unpin' : 'model.pin')}
        icon={<PinIcon size={14} />}
        aria-pressed={isPinned}
        aria-describedby={described}
        onClick={() => void togglePinnedModel(person, key)}
      />
    </li>
  )
}
