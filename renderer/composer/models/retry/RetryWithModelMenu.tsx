/** Has the last message answered by another model. */
import type { ComponentProps, ReactNode } from 'react'
import { useModelCatalog, catalogScope } from '#renderer/composer/models/catalogStore.ts'
import { useModelPreferences } from '#renderer/composer/models/list/preferences.ts'
import { useRecentModels } from '#renderer/composer/models/list/recents.ts'
import { providerKey } from '#renderer/foundation/models/records.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import buttons from '#renderer/kit/button/buttons.module.css'
import { ToolbarButton } from '#renderer/kit/button/toolbarParts.tsx'
import { ChevronDownIcon, ModelsIcon } from '#renderer/kit/icons/icons.ts'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Menu, MenuDivider, MenuItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import { useCurrentThreadId } from '#renderer/transcript/messages/rowState.ts'
import type { RetryWithModelMenu as Slot } from '#renderer/transcript/slots.ts'
import { pickRetryModels } from './pickRetryModels.ts'
import styles from './retry.module.css'

/**
 * Taken from the transcript's slot, so that the component and the place it fills can't drift apart
 * unnoticed by the type checker.
 */
type Props = ComponentProps<typeof Slot>

/**
 * Draws the opener and hands every prop on to Models, where the catalog, the preferences and the
 * recent models are read. The opener shows icons alone, so its name comes from aria-label.
 */
export function RetryWithModelMenu(props: Props): ReactNode {
  const label = translate('actions.retry_with_model')
  return (
    <Menu
      side="top"
      tooltip={label}
      trigger={
        <ToolbarButton
          className={joinClasses(buttons.button, styles.trigger)}
          aria-label={label}
          data-variant="ghost"
          data-size="compact"
          data-reply-retry-model=""
        >
          <ModelsIcon size={14} />
          <ChevronDownIcon size={12} />
        </ToolbarButton>
      }
    >
      <Models {...props} />
    </Menu>
  )
}

/** The catalog is read for as long as the menu is open. */
function Models({ model, onSelect }: Props) {
  const api = useHost(({ api }) => api)
  const scope = useHost(({ state }) => catalogScope(state))
  // Null without a person; both the preferences and the recent models are looked up by this id.
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const { catalog, loading } = useModelCatalog(api, isReady, true, scope)
  const [preferences, recents] = [useModelPreferences(person), useRecentModels(person)]
  const threadId = useCurrentThreadId()
  // A conversation without a provider passes its missing value through instead of a key, so that
  // the ?? below can fall back to the catalog's active provider.
  const own = useConversationPart(
    ({ state: { modelProvider: kind, modelProviderId: id } }) => kind && providerKey(kind, id),
  )
  // Tells pickRetryModels which model to leave out. The conversation's own provider goes first,
  // since the active one may be another. If both are unknown, each model with this id is left out,
  // whoever serves it.
  const current = { model, provider: own ?? catalog?.activeProvider ?? null }
  // Empty until there is a catalog, and never more than eight entries long.
  const candidates = catalog ? pickRetryModels(catalog, preferences, recents, current) : []
  // The loading row shows only while there is nothing to offer; if the catalog loads again, the
  // candidates already found stay in place.
  const isWaiting = loading && !candidates.length
  // With nothing to offer and nothing loading, the section goes together with its divider, and the
  // item that leads to connecting a model is left alone.
  return (
    <>
      {(isWaiting || candidates.length > 0) && (
        <>
          <MenuSection label={translate('actions.retry_with_model')}>
            {isWaiting && <MenuItem label={translate('composer.menu_loading')} disabled />}
            {candidates.map((candidate) => {
              // The key tells rows apart where the name or id can't, as two providers may offer
              // the same model. The whole candidate goes to onSelect, so the caller also learns
              // its provider.
              const { key, name, provider } = candidate
              // The routeId shows in the detail only where it adds something: name "Otter", kind
              // "otter" and routeId "eu" give "Otter (eu)", while routeId "otter" gives plain
              // "Otter".
              const { kind, routeId } = provider
              return (
                <MenuItem
                  key={key}
                  label={name}
                  detail={providerDetail(provider)}
                  icon={
                    <BrandMark
                      name={provider.name}
                      service={brandKeyFor(provider.name, routeId, kind)}
                      kind={brandKindOf(kind)}
                      size={16}
                    />
                  }
                  data-retry-model-choice={key}
                  onClick={() => void onSelect(candidate)}
                />
              )
            })}
          </MenuSection>
          <MenuDivider />
        </>
      )}
      <MenuItem
        label={translate('actions.retry_with_model_more')}
        data-retry-model-more=""
        onClick={() => openConnect(threadId === null ? {} : { threadId })}
      />
    </>
  )
}

/** Two entries of one kind may have one name. */
const providerDetail = ({ name, kind, routeId }: { name: string; kind: string; routeId: string | null }) =>
  routeId && routeId !== kind && !name.includes(routeId) ? `${name} (${routeId})` : name
