/** Why a connector doesn't connect, in a sentence that the person can do something with. */
import type { McpConnection, McpServer } from '#core/engine/connectors.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** Stands as the error of a connection that hasn't answered in time. */
export const CONNECTOR_NO_ANSWER = 'ridavuz:no_answer'

/** Such a command may download the server before it starts. */
export const PACKAGE_RUNNER_PATTERN = /(?:^|[\s/])(?:npx|uvx|bunx|pnpx|pipx|dlx)(?=\s|$)/

type Started = Pick<McpServer, 'command'>

const patienceOf = (server?: Started) => (PACKAGE_RUNNER_PATTERN.test(server?.command ?? '') ? 120_000 : 30_000)

/** In ms. The Engine gives up a little earlier, and knows better why. */
export const connectorProbeDeadline = (server: Started): number => patienceOf(server) + 5000

export const failedConnection = (server: string, error = CONNECTOR_NO_ANSWER): McpConnection => ({
  ...{ server, connected: false, auth_required: false },
  error,
})

const MOST_CHARACTERS = 200

export function connectorProblemText(text: string, server?: Started): string {
  const noAnswer = () => translate('connectors.no_answer', { seconds: patienceOf(server) / 1000 })
  if (text === CONNECTOR_NO_ANSWER) return noAnswer()

  const written = /server stderr:\s*([^\r\n]*)/.exec(text)?.[1]?.trim()
  if (written) return shown(written)

  const first = text
    .trimStart()
    .split(/[\r\n]/, 1)[0]!
    .trim()
  if (/timed out|timeout|deadline exceeded/i.test(first)) return noAnswer()
  if (/SdkError|MCP SDK|negotiation probe|extension error|plugin error|admitted reply/i.test(first)) {
    return translate('connectors.closed_early')
  }
  return shown(first)
}

/** Servers like to say what they were started with. */
const shown = (line: string) => redactCredentials(line).slice(0, MOST_CHARACTERS)
