/** What is opened below a connector: what it wants, its tools, its token and how it is reached. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { McpServer, McpServerDetail, McpTool } from '#core/engine/connectors.ts'
import { readMcpServer } from '#renderer/apps/connectors/requests.ts'
import { type ConnectorLive, type ConnectorStatusMark, connectorStatus } from '#renderer/apps/connectors/status.ts'
import {
  connectorDisplayName,
  isBuiltinBrowserConnector,
  parsePluginServerName,
} from '#renderer/apps/records/connectors.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { isUnderWay } from '#renderer/customize/connectors/add/signInFlows.ts'
import { SignInNote } from '#renderer/customize/connectors/add/SignInNote.tsx'
import type { ConnectorSignIn } from '#renderer/customize/connectors/add/useConnectorSignIn.ts'
import { ConnectorEditDialog } from '#renderer/customize/connectors/settings/ConnectorEditDialog.tsx'
import { ConnectorTokenBlock } from '#renderer/customize/connectors/settings/ConnectorTokenBlock.tsx'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { formatClockTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import type { ConnectorDeeds } from './deeds.ts'
import styles from './detail.module.css'
import { SetupBlock } from './SetupBlock.tsx'
import { ToolList } from './ToolList.tsx'

/**
 * Made once at module level, so React gets the same ref on every render and doesn't detach and
 * attach it again each time.
 */
const handsFocusToRow = handsFocusWithin('[data-connector]')

export interface ConnectorDetailProps {
  api: HostApi
  server: McpServer
  /** Of the list: with another one, this connector may be another too. */
  revision: string
  tools: readonly McpTool[]
  live: ConnectorLive | undefined
  /**
   * Keyed by connector name, so a connector has at most one sign-in flow here.
   */
  flows: ConnectorSignIn
  deeds: ConnectorDeeds
  matchingQuery: string
  /** What the person has chosen from a menu elsewhere. */
  intent: string | null
  /**
   * Called for every intent that isn't null, also for one that opens nothing because the connector
   * isn't the person's own.
   */
  onIntentHandled(): void
  /** It may connect now. */
  onChanged(name: string): void
  onRemoved(): void
  onOpenPlugin(plugin: string): void
  /**
   * Reaches the tool rows only while the connector is ready and has no sign-in under way.
   */
  onUseTool?: ((tool: string) => void) | undefined
}

/**
 * Puts together the blocks for one connector and decides which of them apply. Token, edit and
 * removal are offered only for the person's own connectors; a built-in or plugin one gets a note
 * instead. Changes go through `deeds`, sign-ins through `flows`, and only the choice of open
 * dialog and the read detail are kept here.
 */
export function ConnectorDetail(props: ConnectorDetailProps): ReactNode {
  useLocale()
  const { api, server, revision, tools, live, flows, deeds, matchingQuery, intent, onIntentHandled } = props
  const { name } = server
  // Null until the first answer. The token block then takes it that no token is set, and the setup
  // block shows what the list itself knows.
  const detail = useServerDetail(api, name, revision)
  // One value for both dialogs, so they can't be open together. The edit dialog is mounted only
  // while this is 'edit', so state it holds starts anew at each opening.
  const [dialog, setDialog] = useState<'edit' | 'remove' | null>(null)
  const plugin = parsePluginServerName(server)
  const isBuiltIn = isBuiltinBrowserConnector(server)
  // Being writable isn't enough: a built-in or plugin connector may be writable too, and still
  // can't be edited or removed from here.
  const isOwn = server.writable && !isBuiltIn && !plugin
  const status = connectorStatus(server, live)
  const isReady = status?.state === 'ready'
  const inside = useRef<HTMLDivElement>(null)

  // Turns a choice made in a menu elsewhere into an open dialog, then reports it as handled, so
  // that the owner can clear it. Were it left standing, the effect would open the dialog again
  // whenever one of its dependencies changes.
  useEffect(() => {
    if (!intent) return
    if (isOwn && (intent === 'edit' || intent === 'remove')) setDialog(intent)
    onIntentHandled()
  }, [intent, isOwn, onIntentHandled])

  // Closes the dialog before the request goes out. The steps after it run only once the connector
  // is gone; until then the row, its focus and a running sign-in stay as they are.
  async function remove() {
    setDialog(null)
    // A removal that failed has already been told in a toast by the deed, so nothing more is said
    // here.
    if (!(await deeds.remove(server))) return
    if (flows.flows.has(name)) flows.cancel(name)
    // The row is about to go.
    const row = inside.current?.closest<HTMLElement>('[data-connector]')
    // Focus inside the row would be lost when the row leaves the page, so it moves to a neighbour
    // first. Focus that is elsewhere by now is left alone.
    if (row?.contains(document.activeElement)) focusNeighbourOf(row)
    props.onRemoved()
  }

  return (
    <div ref={inside} className={styles.inside}>
      <StateLine {...props} status={status} />
      {isBuiltIn && <p className={styles.line}>{translate('connectors.own_note')}</p>}
      {plugin && (
        <p className={styles.from}>
          <Chip tone="accent" onClick={() => props.onOpenPlugin(plugin.plugin)}>
            {translate('plugins.from', { name: humanizeIdentifier(plugin.plugin) })}
          </Chip>
          {translate('connectors.plugin_note')}
        </p>
      )}
      <ToolList
        {...{ server, tools, matchingQuery, isReady }}
        onLevel={(tool, level) => void deeds.setToolLevel(name, tool, level)}
        onUse={isReady && !isUnderWay(flows.flows.get(name)) ? props.onUseTool : undefined}
      />
      {isOwn && server.url && (
        <ConnectorTokenBlock
          {...{ api, name }}
          configured={detail?.has_bearer_token_env_var === true}
          onChanged={props.onChanged}
        />
      )}
      {!isBuiltIn && <SetupBlock {...{ server, detail }} onEdit={isOwn ? () => setDialog('edit') : undefined} />}
      {isOwn && (
        <Button variant="ghost" className={styles.remove} onClick={() => setDialog('remove')}>
          {translate('connectors.remove')}
        </Button>
      )}
      <RemovalDialog
        open={dialog === 'remove'}
        title={translate('connectors.remove_title', { name: connectorDisplayName(server) })}
        line={translate('connectors.remove_line')}
        onClose={() => setDialog(null)}
        onRemove={() => void remove()}
      />
      {dialog === 'edit' && (
        <ConnectorEditDialog
          {...{ api, name }}
          onClose={() => setDialog(null)}
          onSaved={(values) => {
            // Closed at once, because the reconnect can take a while. It tells its outcome in
            // toasts, so nothing waits for it here.
            setDialog(null)
            void deeds.reconnectAfterEdit(server, values)
          }}
        />
      )}
    </div>
  )
}

/**
 * Reads the full record of one connector, again whenever the name or the list's revision changes.
 * An empty answer leaves the last record standing, and a newer revision keeps showing the old one
 * until its own arrives.
 */
function useServerDetail(api: HostApi, name: string, revision: string) {
  const [read, setRead] = useState<McpServerDetail | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another list may have another connector of that name
  useEffect(() => {
    // Set when the inputs change or the component goes, so that a slow answer to an earlier
    // request can't overwrite a later one.
    let isOver = false
    readMcpServer(api, name).then((detail) => detail && !isOver && setRead(detail))
    return () => {
      isOver = true
    }
  }, [api, name, revision])
  // After a change of name the state still holds the former connector. With 'a' read and 'b' asked
  // for, this gives null until b's record is there, instead of a's setup under b's name.
  return read?.name === name ? read : null
}

/** Why it doesn't work, and what the person can do about it. */
function StateLine(props: ConnectorDetailProps & { status: ConnectorStatusMark | null }) {
  const { api, server, live, flows, deeds, status } = props
  const { name, url, enabled } = server
  // A connector that is switched off gets no line, even if a flow or an old problem is still
  // known.
  if (!enabled || !status) return null
  const flow = flows.flows.get(name)
  // Chooses between two deeds on the same button: a full sign-in when the connector waits for the
  // person, otherwise a plain connect.
  const wantsPerson = status.state === 'needs-you'
  // Only a connector with a URL can sign in. A flow keeps this branch even when the status no
  // longer asks for the person, so its note stays visible and a flow under way can be cancelled.
  if (url && (wantsPerson || flow)) {
    return (
      <div className={styles.state}>
        {flow && <SignInNote {...{ api, flow }} />}
        {isUnderWay(flow) ? (
          <Button onClick={() => flows.cancel(name)}>{translate('action.cancel')}</Button>
        ) : (
          <Button
            disabled={flows.pending}
            onClick={() => void (wantsPerson ? flows.signIn(name, url) : flows.connect(name, url))}
          >
            {translate(wantsPerson ? 'connectors.sign_in_button' : 'connectors.reconnect')}
          </Button>
        )}
      </div>
    )
  }
  const isBlocked = status.state === 'blocked'
  // A ready connector shows nothing here unless it is being checked; then the button appears in
  // its loading state. Blocked and resting ones always get the button, but only blocked ones the
  // reason and the time.
  if (!isBlocked && status.state !== 'resting' && !live?.checking) return null
  return (
    <div className={styles.state}>
      {isBlocked && status.detail && (
        <p role="alert" className={styles.problem}>
          {status.detail}
        </p>
      )}
      {isBlocked && live?.seenAt && (
        <small>{translate('connectors.seen_at', { time: formatClockTime(live.seenAt) })}</small>
      )}
      <Button
        ref={handsFocusToRow}
        loading={live?.checking ?? false}
        onClick={() => void deeds.reconnect(server, live)}
      >
        {translate('connectors.reconnect')}
      </Button>
    </div>
  )
}
