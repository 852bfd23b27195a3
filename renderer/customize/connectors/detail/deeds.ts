/** What a person does with a connector that is there. Each says itself how it ended, and has the list read again. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { McpServer } from '#core/engine/connectors.ts'
import { connectorProblemText } from '#renderer/apps/connectors/problems.ts'
import { reconnectWithDeadline } from '#renderer/apps/connectors/reconnect.ts'
import {
  listMcpServers,
  listMcpTools,
  readMcpServer,
  removeMcpServer,
  setMcpServerEnabled,
} from '#renderer/apps/connectors/requests.ts'
import { type ConnectorLive, connectorStatus } from '#renderer/apps/connectors/status.ts'
import { type McpToolPolicy, mcpToolPolicy, setMcpToolPolicy } from '#renderer/apps/connectors/toolPolicy.ts'
import type { Probe } from '#renderer/apps/connectors/view.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { connectorDisplayName } from '#renderer/apps/records/connectors.ts'
import { forgetWaitingToken } from '#renderer/customize/connectors/settings/token.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { toolLabel } from './tools.ts'

export interface ConnectorDeedsNeeds {
  api: HostApi
  toasts: ToastManager
  /** As useConnectors has them. */
  refresh(probe: Probe): unknown
  /**
   * Overwrites what is known live of that connector, so callers pass the whole state and not a
   * part.
   */
  setLive(name: string, live: ConnectorLive): void
}

/**
 * Makes the deeds around one shared queue. Use one instance per list: changes made through two
 * instances wouldn't wait for each other.
 */
export function createConnectorDeeds({ api, toasts, refresh, setLive }: ConnectorDeedsNeeds) {
  /** One change after the other: each is made to what the last one has left. */
  let last: Promise<unknown> = Promise.resolve()

  /** Nothing is done, and nothing said, about one that is gone. */
  function change(name: string, make: (server: McpServer, revision: string) => Promise<Answer>) {
    // Starts when the change before it has ended, and only then reads the list. Its revision
    // therefore includes that change; two quick clicks would otherwise send the same revision
    // twice.
    const next = last.then(async (): Promise<Answer | 'gone'> => {
      const list = await listMcpServers(api)
      const server = list?.servers.find((one) => one.name === name)
      if (!list) return null
      return server ? make(server, list.revision) : 'gone'
    })
    // Set before anything is awaited, so the next call queues behind this one even if it comes at
    // once.
    last = next
    return next
  }

  // Turns an answer into yes or no and tells of a failure. A connector that is gone gives false
  // without a toast; a missing answer, as when the list couldn't be read, gives the general text.
  function isSaved(answer: Answer | 'gone'): boolean {
    if (answer === 'gone') return false
    if (answer && isDone(answer)) return true
    toasts.add({ title: responseProblemText(answer) ?? translateLive('connectors.not_saved') })
    return false
  }

  /** Answers whether it was done. */
  async function setEnabled(server: McpServer, enabled: boolean): Promise<boolean> {
    const { name } = server
    const answer = await change(name, (_, revision) => setMcpServerEnabled(api, name, enabled, revision))
    const hasTurned = isSaved(answer)
    // Only switching off offers an undo. The undo is a plain switching on, which shows no undo
    // toast itself.
    if (hasTurned && !enabled) {
      const title = translateLive('toast.off', { thing: connectorDisplayName(server) })
      showUndoToast(toasts, title, () => void setEnabled(server, true))
    }
    // Switched on, the connector is named as the one to probe; switched off, none is. The list is
    // read again after a failure too.
    refresh(enabled ? name : false)
    return hasTurned
  }

  async function setToolLevel(name: string, tool: string, level: McpToolPolicy, undoable = true): Promise<void> {
    // Replaced inside the queued change by the level the fresh record has, because the one on
    // screen may be out of date by then.
    let before = level
    const answer = await change(name, async (server, revision) => {
      before = mcpToolPolicy(server, tool)
      return setMcpToolPolicy(api, server, revision, tool, level)
    })
    if (!isSaved(answer)) return void refresh(false)
    const thing = toolLabel({ name }, tool)
    const title =
      level === 'off'
        ? translateLive('toast.off', { thing })
        : translateLive('connectors.level.saved', { name: thing, level: translate(`connectors.level.${level}`) })
    // From 'ask' to 'off', the undo sets 'ask' with `undoable` false, so it ends in a plain toast
    // and not in another undo. Choosing the level it already had offers none.
    if (undoable && before !== level) {
      showUndoToast(toasts, title, () => void setToolLevel(name, tool, before, false))
    } else toasts.add({ title })
    refresh(name)
  }

  async function reconnect(server: McpServer, live: ConnectorLive | undefined) {
    const { name } = server
    // Keeps the last connection and time while checking, so the earlier result doesn't vanish
    // before there is a new one.
    setLive(name, { connection: live?.connection ?? null, seenAt: live?.seenAt ?? null, checking: true })
    const { ok, connection, problem } = await reconnectWithDeadline(api, server)
    // The time is kept only with an error, as the moment at which it was seen.
    const now: ConnectorLive = { connection, seenAt: connection?.error ? systemClock.now() : null, checking: false }
    setLive(name, now)
    refresh(false)
    return { ok, live: now, problem: ok || !problem ? null : connectorProblemText(problem, server) }
  }

  /** `values` were sent, and appear in no text. */
  async function reconnectAfterEdit(server: McpServer, values: readonly string[]): Promise<void> {
    const name = connectorDisplayName(server)
    const say = (title: string) => void toasts.add({ title })
    const saved = () => say(translate('connectors.edit.saved', { name }))
    refresh(false)
    // One that is switched off isn't tried; the edit is only confirmed.
    if (!server.enabled) return saved()
    // The live state from before the edit is left out, as it was about the old setup.
    const { live, problem } = await reconnect(server, undefined)
    // `server` is the record from before the edit. Its old connection state is cleared and the new
    // problem put in, so the status speaks of the attempt just made.
    const now = {
      ...server,
      connected: false,
      auth_required: false,
      last_error: problem,
      has_connection_backoff: false,
    }
    const status = connectorStatus(now, live)
    if (status?.state === 'ready') {
      const answer = await listMcpTools(api, false, server.name)
      // Without an answer the count is 0, and the toast still says that the connector is ready.
      const count = answer?.tools.filter((tool) => tool.server === server.name).length ?? 0
      return say(translate('connectors.edit.ready', { name, tools: translatePlural('connectors.tool_count', count) }))
    }
    // Any other state, such as waiting for a sign-in, is no failure of the edit, so only the
    // saving is confirmed.
    if (status?.state !== 'blocked') return saved()
    const reason = status.detail ?? problem
    // A server may repeat what it was sent. If the reason contains one of the values, say 'k1' in
    // 'bad key k1', the toast leaves the reason out altogether.
    if (!reason || values.some((value) => reason.includes(value))) {
      return say(translate('connectors.edit.blocked_quiet', { name }))
    }
    say(translate('connectors.edit.blocked', { name, reason }))
  }

  /** Answers whether it is gone. */
  async function remove(server: McpServer): Promise<boolean> {
    const { name } = server
    // Whoever asks the host for tokens may have to unlock the keyring first.
    const hasToken = (await readMcpServer(api, name))?.has_bearer_token_env_var
    // Sent only after the detail has been read, because a removed connector has no record left to
    // tell whether it had a token.
    const answer = await change(name, (_, revision) => removeMcpServer(api, name, revision))
    // One that was already gone counts as removed, so the clean-up below runs for it as well.
    const isGone = answer === 'gone' || isSaved(answer)
    if (isGone) toasts.add({ title: translateLive('connectors.removed', { name: connectorDisplayName(server) }) })
    if (isGone) forgetWaitingToken(name)
    // Its token goes too: the next connector of that name is another one.
    if (isGone && hasToken) await api.connectorToken?.({ command: 'clear', server: name }).catch(() => {})
    // Also after a failure, so the list shows what is really there.
    refresh(false)
    return isGone
  }

  return { setEnabled, setToolLevel, reconnect, reconnectAfterEdit, remove }
}

export type ConnectorDeeds = ReturnType<typeof createConnectorDeeds>
