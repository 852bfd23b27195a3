/** Under a call that has failed because the person isn't signed in there: how to do that, without leaving the conversation. */
import { type ReactNode, useState } from 'react'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { SignInNote } from '#renderer/customize/connectors/add/SignInNote.tsx'
import { useConnectorSignIn } from '#renderer/customize/connectors/add/useConnectorSignIn.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { focusConnector } from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { showCustomizePage } from '#renderer/shell/stores/customize.ts'
import type { ConnectionCard as Card } from '#renderer/transcript/cardRecords/cards.ts'
import styles from './cards.module.css'
import { useMissingConnection } from './useMissingConnection.ts'

/**
 * Two ways lead out of the card: a model provider is connected through `openConnect`, a connector
 * through a sign-in right here or on its page. Which one applies depends on whether the record has
 * a `providerId`.
 */
export function ConnectionCard({ card }: { card: Card }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const { connector, providerId, reason, scopes } = card
  // Starts from the record and is set later only by the provider's way. A connector's sign-in
  // shows through `useMissingConnection` instead.
  const [isConnected, setConnected] = useState(card.connected === true)
  const { isMissing, server } = useMissingConnection(connector, providerId !== undefined)
  const { flows, signIn } = useConnectorSignIn(api, notifyConnectorsChanged)
  // Flows are kept by server name, so until the server is known there is none to show.
  const flow = server && flows.get(server.name)
  // A running flow keeps the card up even when the connection no longer counts as missing, or its
  // note would vanish midway. This return must stay below the hooks, which React needs in the same
  // order on each render.
  if (isConnected || (!isMissing && !flow)) return null

  const name = humanizeIdentifier(connector)
  // While a flow is `waiting`, the button is busy and the sign-in note shows too; while it is
  // `working`, the button alone tells of it.
  const isBusy = flow?.state === 'working' || flow?.state === 'waiting'

  function connect() {
    if (providerId !== undefined) {
      // Where the host can't act on this computer, the person is led to the page of models
      // instead.
      if (!HOST_CAN.thisComputer) return showCustomizePage('models')
      // Only this name is replaced, in any case of letters: `ChatGPT` becomes `openai-codex`,
      // while any other provider goes on as it is spelled.
      const provider = providerId.toLowerCase() === 'chatgpt' ? 'openai-codex' : providerId
      return openConnect({ provider, selectProvider: true, connectOnly: true, onConnected: () => setConnected(true) })
    }
    // Signing in here needs an address, an enabled server and a name of 1 to 200 characters that
    // the pattern takes. `my-linear` passes; `my linear` fails for its space and goes on to the
    // page.
    if (server?.url && server.enabled && canSignIn.test(server.name)) return void signIn(server.name, server.url)
    // Focused before the page is shown. With no server found, the connector's own name from the
    // card has to do.
    focusConnector(server?.name ?? connector)
    showCustomizePage('connectors')
  }
  return (
    <section
      aria-label={name}
      data-vuzez-card="connection_required"
      data-connected="false"
      className={`card ${styles.card}`}
    >
      <p className={styles.source}>
        <BrandMark name={connector} service={brandKeyFor(connector)} kind="connector" size={16} />
        {name}
      </p>
      <StatusLine state="needs-you" word={translate('state.needs_you')} />
      <p>{reason}</p>
      {scopes.length > 0 && (
        <p className={styles.scopes}>
          {scopes.map((scope) => (
            <Chip key={scope} tone="muted">
              {scope}
            </Chip>
          ))}
        </p>
      )}
      {flow && flow.state !== 'working' && <SignInNote api={api} flow={flow} />}
      <Button data-vuzez-card-connect={connector} className={styles.action} loading={isBusy} onClick={connect}>
        {isBusy ? translate('vuzez_card.connecting_action') : translate('vuzez_card.connect', { name })}
      </Button>
    </section>
  )
}

/** What the host takes as the name of a server to sign in to. */
const canSignIn = /^[A-Za-z0-9_][A-Za-z0-9_.:-]{0,199}$/
