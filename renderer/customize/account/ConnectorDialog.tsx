/** One connector of the account: what it reaches, what the agent can do with it, and the one thing to do next. */
import { type ReactNode, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { useWayBack } from '#renderer/customize/place/useWayBack.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { AccountConnectorState } from './AccountConnectorState.tsx'
import { CartDrafts } from './CartDrafts.tsx'
import {
  type AccountConnectorList,
  type AccountConnectorRow,
  type AccountRowAction,
  accountRowAction,
  accountRowName,
  accountRowOrigin,
  accountRowScopes,
  accountRowStateKey,
  accountRowSummary,
  accountRowTools,
  accountSignInScopes,
  canDisconnectAccountRow,
  canSignInAccountRow,
} from './connectorRows.ts'
import { isSignInAwaited } from './connectorSignIn.ts'
import styles from './dialog.module.css'
import { handsFocusToDialog } from './parts.tsx'
import type { AccountConnectors } from './useAccountConnectors.ts'

/**
 * `list` and `row` are passed beside `connectors` because the page renders the dialog only once
 * both are there, which spares the code below from checking again.
 */
interface ConnectorDialogProps {
  api: HostApi
  accountId: string
  connectors: AccountConnectors
  list: AccountConnectorList
  row: AccountConnectorRow
  shops: string | undefined
  /** Opens the same page on the web; null where none is known. */
  openWeb: (() => void) | null
}

/**
 * The Record type asks for a label for each action, so adding an action without one fails to
 * compile.
 */
const deeds: Record<AccountRowAction, TextKey> = {
  save: 'editor.save',
  connect: 'connectors.browse.connect',
  verify: 'account_connectors.verify',
  'sign-in': 'signin.sign_in',
}

/**
 * Two dialogs take turns: the connector itself, and the question before a disconnect. `leaving`
 * picks between them: null is not asked yet, true is asking, false is asked and back again. Which
 * connector is open is not kept here, so closing goes through `open(null)`.
 */
export function ConnectorDialog(props: ConnectorDialogProps): ReactNode {
  useLocale()
  const { connectors, list, row } = props
  const { busy, run, open, disconnect, signsIn } = connectors
  /** Null until the person was asked: whoever says no is back at the button. */
  const [leaving, setLeaving] = useState<boolean | null>(null)
  // Takes the focus when the first dialog returns from the question. On first opening `leaving` is
  // null, and the dialog's own choice of focus applies.
  const leave = useRef<HTMLButtonElement>(null)
  // The question starts on its cancel button, so pressing Enter straight away does not disconnect.
  const cancel = useRef<HTMLButtonElement>(null)
  useWayBack()
  // Null means that there is no step to press: the primary button is left out, and the text in the
  // body has to say why.
  const action = accountRowAction(list, row, signsIn)
  const name = accountRowName(row)
  // Both `onOpenChange` handlers react only to closing. The first ignores it while the question is
  // up, since `open(null)` would then close the connector behind the question. The second ignores
  // it while busy, so the question stays until the disconnect has settled. When that promise
  // resolves, `leaving` becomes false and the first dialog is open again.
  return (
    <>
      <ModalDialog
        open={!leaving}
        onOpenChange={(next) => next || leaving || open(null)}
        initialFocus={leaving === null ? undefined : leave}
        title={name}
        description={accountRowSummary(row)}
        closeLabel={translate('action.close')}
        actions={
          <>
            {canDisconnectAccountRow(list, row) && (
              <Button
                ref={leave}
                variant="ghost"
                className={styles.leave}
                disabled={busy}
                onClick={() => setLeaving(true)}
              >
                {translate('connectors.browse.disconnect')}
              </Button>
            )}
            <Button variant="ghost" disabled={busy} onClick={() => open(null)}>
              {translate('action.close')}
            </Button>
            {action && (
              <Button ref={handsFocusToDialog} variant="primary" loading={busy} onClick={() => void run(row)}>
                {translate(deeds[action])}
              </Button>
            )}
          </>
        }
      >
        <About {...props} action={action} />
      </ModalDialog>
      <ModalDialog
        open={leaving === true}
        onOpenChange={(next) => next || busy || setLeaving(false)}
        initialFocus={cancel}
        title={translate('account_connectors.disconnect', { name })}
        description={translate('account_connectors.disconnect_line')}
        closeLabel={translate('action.close')}
        actions={
          <>
            <Button variant="danger" loading={busy} onClick={() => void disconnect(row).then(() => setLeaving(false))}>
              {translate('connectors.browse.disconnect')}
            </Button>
            <Button ref={cancel} variant="primary" disabled={busy} onClick={() => setLeaving(false)}>
              {translate('action.cancel')}
            </Button>
          </>
        }
      >
        <p className={styles.which}>
          {[accountRowOrigin(row), row.connection?.connectionKey ?? row.connection?.id].filter(Boolean).join(' · ')}
        </p>
      </ModalDialog>
    </>
  )
}

/**
 * The action is worked out once in the dialog and handed down, so the button and the words about
 * it can't disagree.
 */
interface AboutProps extends ConnectorDialogProps {
  action: AccountRowAction | null
}

function About({ api, accountId, connectors, shops, openWeb, row, action }: AboutProps) {
  const { app, connection } = row
  const canSignIn = canSignInAccountRow(row)
  // While a sign-in is possible, the scopes listed are those for that sign-in; otherwise they are
  // the ones the row has.
  const scopes = canSignIn ? accountSignInScopes(row) : accountRowScopes(row)
  const origin = accountRowOrigin(row)
  const tools = accountRowTools(row)
  // Only an explicit false rules the carts out; a connection that leaves `matchesCatalog` unset
  // still counts as a match.
  const hasCarts = app.id === 'shop-cart' && connection?.matchesCatalog !== false
  // The `!` depends on `canSignInAccountRow` accepting only rows whose app has `oauth`. Whoever
  // loosens that check must change this line too.
  const asked = canSignIn ? app.oauth!.scopes : []
  // The time of the test is read only in the verified state, where a connection is expected. In
  // other states the `&&` yields false, which the status line's component turns into null.
  const isTested = accountRowStateKey(row) === 'account_connectors.verified'
  // Drafts need a connection that is 'configured' or 'verified', and known shops. The connection's
  // id is their key, so another connection starts with fresh state instead of the drafts of the
  // one before. While a sign-in is awaited, the waiting notice takes the place of the next step;
  // the notice about an uncertain outcome can appear below either.
  return (
    <div className={styles.about}>
      <p>
        <AccountConnectorState row={row} detail={isTested && formatDayTime(connection!.verifiedAt)} />
      </p>
      <dl>
        {origin && (
          <Fact label="connectors.config.address">
            <code>{origin}</code>
          </Fact>
        )}
        {scopes.length > 0 && <Fact label="account_connectors.scopes">{scopes.join(' · ')}</Fact>}
        {asked.length > 0 && <Fact label="account_connectors.provider_scopes">{asked.join(' · ')}</Fact>}
      </dl>
      {connection && hasCarts && shops && ['configured', 'verified'].includes(connection.status) && (
        <CartDrafts key={connection.id} {...{ api, accountId, shops }} installationId={connection.id} />
      )}
      {tools.length > 0 && (
        <DetailBlock
          title={translate(
            connection?.kind === 'mcp' ? 'account_connectors.discovered' : 'account_connectors.declared',
          )}
        >
          <ul className={styles.tools}>
            {tools.map(({ id, label, description }) => (
              <li key={id}>
                {label}
                <small>{description}</small>
              </li>
            ))}
          </ul>
        </DetailBlock>
      )}
      {isSignInAwaited(accountId, row) ? (
        <Notice>{translate('connectors.browse.waiting')}</Notice>
      ) : (
        <NextStep {...{ row, action, canSignIn, openWeb }} />
      )}
      {connectors.uncertain && <Notice tone="error">{translate('account_connectors.unconfirmed')}</Notice>}
    </div>
  )
}

/**
 * Takes a text key, not finished words, so callers can't pass an untranslated label.
 */
const Fact = ({ label, children }: { label: TextKey; children: ReactNode }) => (
  <div>
    <dt>{translate(label)}</dt>
    <dd>{children}</dd>
  </div>
)

interface NextStepProps extends Pick<AboutProps, 'row' | 'action' | 'openWeb'> {
  canSignIn: boolean
}

/** What the person should know before they press, or why there is nothing to press. */
function NextStep({ row: { app, connection }, action, canSignIn, openWeb }: NextStepProps) {
  const say = (key: TextKey) => <Notice announce={false}>{translate(key)}</Notice>
  if (action === 'save') return say('account_connectors.cart_review')
  if (action === 'connect') return say('account_connectors.review')
  // The note about signing in is for a first time. Whoever already has a connection sees the
  // button alone.
  if (action === 'sign-in') return connection ? null : say('account_connectors.sign_in_review')
  // Of the actions only 'verify' is left here, and it needs no words. A connection that offers no
  // sign-in has nothing to explain either. Below this line there is no action, and either no
  // connection or a possible sign-in.
  if (action || (connection && !canSignIn)) return null
  // Sign-in is possible but this place offers no button for it, so the notice leads to the web
  // page, provided one is known.
  if (canSignIn && HOST_CAN.thisComputer && openWeb) {
    return (
      <Notice announce={false} action={{ label: translate('account_connectors.open_web'), onPress: openWeb }}>
        {translate('account_connectors.web_sign_in')}
      </Notice>
    )
  }
  // `configured` is read only when `supported` is true, so `oauth` is sure to exist there. An app
  // without `oauth` counts as arranged and is called unavailable; one with `supported` true and
  // `configured` false is called unconfigured.
  const isArranged = !app.oauth?.supported || app.oauth.configured
  return say(isArranged ? 'account_connectors.unavailable' : 'account_connectors.unconfigured')
}
