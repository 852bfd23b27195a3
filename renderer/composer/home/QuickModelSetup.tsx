/** The shortest ways to a model, for a person who has none yet. */
import type { ReactNode } from 'react'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import { useModelNames } from '#renderer/composer/models/catalogStore.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { credentialSourceLine, isProviderConnected, routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import styles from './quickSetup.module.css'
import rows from './rows.module.css'
import { useDefault, useQuickSetupChoices, useReadyDefault } from './useQuickSetup.ts'

interface QuickModelSetupProps {
  agents: readonly ExternalAgent[]
  onConnected(): void
}

/**
 * Offers up to four ways, each under its own condition: the model that is ready, agents found, a
 * few providers, and the full dialog. A last button lets the person look around with the guide.
 * While `choices` is still null, placeholders hold the place of the providers, but agents and the
 * dialog can already be used.
 */
export function QuickModelSetup({ agents, onConnected }: QuickModelSetupProps) {
  const choices = useQuickSetupChoices()
  const ready = choices?.readyDefault ?? null
  const nameOf = useModelNames()
  // This way does not pass through the dialog: the button applies the ready default on the spot.
  // The hook is called even when `ready` is null, as hooks must be; the button that uses it is
  // drawn only with one.
  const { apply, isApplying } = useReadyDefault(ready, onConnected)

  // All but the model that is ready leads into the dialog.
  const canConnect = isFilled(ConnectHost)
  // Empty while the choices are loading and also when nothing can host the dialog, since every
  // provider card would open it. The code below can therefore test the length alone.
  const quick = (canConnect && choices?.quick) || []
  const total = choices?.total ?? 0

  // One button should lead. The dialog's button is primary only if there is neither a ready model
  // nor a provider card; otherwise it steps back to ghost. Its words depend on what is left over:
  // with 6 cards of 20 providers it offers to show all 20, with 6 of 6 it keeps the plain label.
  return (
    <section className={styles.setup} aria-label={translate('action.connect_model')} data-quick-setup="">
      {ready && (
        <Button variant="primary" loading={isApplying} data-action="use-default-model" onClick={() => void apply()}>
          {translate('empty.use_default_model', { model: nameOf(ready.provider, ready.model) })}
        </Button>
      )}
      {canConnect && agents.length > 0 && (
        <Cards label={translate('model.agents')} isLabelShown>
          {agents.map(({ id, name }) => (
            <button
              key={id}
              type="button"
              className={styles.card}
              data-quick-agent={id}
              onClick={() => openConnect({ agent: id })}
            >
              <BrandMark kind="agent" name={name} service={brandKeyFor(id, name)} />
              <span className="cut">{name}</span>
            </button>
          ))}
        </Cards>
      )}
      {canConnect && !choices && <Placeholders />}
      {quick.length > 0 && (
        <Cards label={translate('model.providers')} isLabelShown={agents.length > 0}>
          {quick.map((provider) => (
            <ProviderCard
              key={provider.id}
              provider={provider}
              isConnected={isProviderConnected(provider, choices?.current ?? null)}
              onConnected={onConnected}
            />
          ))}
        </Cards>
      )}
      <div className={styles.others}>
        {canConnect && (
          <Button
            variant={ready || quick.length > 0 ? 'ghost' : 'primary'}
            data-action="connect-model"
            onClick={() => openConnect({ onConnected })}
          >
            {quick.length > 0 && total > quick.length
              ? translate('connect.show_all_n', { n: total })
              : translate('action.connect_model')}
          </Button>
        )}
        {choices?.guide && <LookAround guide={choices.guide} onConnected={onConnected} />}
      </div>
    </section>
  )
}

/** Nobody has to have a model to see what this is. */
function LookAround({ guide, onConnected }: { guide: EngineProvider; onConnected(): void }) {
  // Applies the guide as the default provider with its own default model, or with null if it names
  // none. `onConnected` is handed to the hook, as for the ready model.
  const { apply, isApplying } = useDefault(onConnected)
  return (
    <Button
      variant="ghost"
      loading={isApplying}
      data-action="look-around"
      onClick={() => void apply({ provider: guide, model: guide.default_model ?? null })}
    >
      {translate('empty.look_around')}
    </Button>
  )
}

/**
 * The label names the section for screen readers even when the heading is hidden. Providers show
 * theirs only beside a group of agents, where the two have to be told apart.
 */
const Cards = ({ label, isLabelShown, children }: { label: string; isLabelShown: boolean; children: ReactNode }) => (
  <section aria-label={label}>
    {isLabelShown && <h3 className={rows.label}>{label}</h3>}
    <div className={styles.cards}>{children}</div>
  </section>
)

/**
 * Six empty cards in the same grid as the real ones, announced as busy. Their number is fixed and
 * says nothing about how many providers will come.
 */
const Placeholders = () => (
  <div
    role="status"
    aria-busy
    aria-label={translate('composer.menu_loading')}
    className={styles.cards}
    data-quick-providers-loading=""
  >
    {[1, 2, 3, 4, 5, 6].map((place) => (
      <Skeleton key={place} height={40} delay={0} />
    ))}
  </div>
)

interface ProviderCardProps {
  provider: EngineProvider
  isConnected: boolean
  onConnected(): void
}

function ProviderCard({ provider, isConnected, onConnected }: ProviderCardProps) {
  const name = providerDisplayName(provider)
  // A connected provider has no obstacle, whatever its credentials line would say. For the others,
  // a line found here becomes the card's tooltip and blocks the click.
  const obstacle = isConnected ? null : credentialSourceLine(provider)
  // Opens the dialog with this provider already selected. The route wants the id from `routeIdOf`,
  // not the plain `provider.id` that the data attribute carries.
  const connect = () => openConnect({ provider: routeIdOf(provider), selectProvider: true, onConnected })
  // `aria-disabled` is used instead of `disabled`, so the card can still be focused and its
  // tooltip read. The attribute does not stop clicks by itself, which is why the handler is left
  // out as well.
  return (
    <button
      type="button"
      className={styles.card}
      title={obstacle ?? undefined}
      aria-disabled={obstacle ? true : undefined}
      data-quick-provider={provider.id}
      data-quick-connected={isConnected ? '' : undefined}
      onClick={obstacle ? undefined : connect}
    >
      <BrandMark kind={brandKindOf(provider.id)} name={name} service={brandKeyFor(provider.id, name)} />
      <span className="cut">{name}</span>
      {isConnected && <CheckIcon size={14} className={styles.connected} />}
    </button>
  )
}
