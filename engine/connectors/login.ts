/**
 * Signs the person in to a tool server, in a process of its own: `ridavuz mcp login NAME`.
 *
 * It opens the server's page in the browser, and writes the link for whoever wants to open it again:
 *
 *     Authorize `NAME` by opening this URL in your browser:
 *     https://…
 *
 * It ends by itself: with 0 once the sign-in is kept, or where none is needed, and with 1 when there is none.
 * `POST /v1/config/reload` then tells a running Engine of it.
 */
import { randomBytes } from 'node:crypto'
import { type Clock, pause } from '#core/clock.ts'
import { type Held, heldProvider } from '#core/heldProvider.ts'
import { version } from '#core/version.ts'
import type { Run } from '#engine/run/run.ts'
import type { Connectors } from './connectors.ts'
import { listenForAnswer } from './loginAnswer.ts'
import { createRemote, quietly } from './remote.ts'

export interface SignInNeeds {
  connectors: Pick<Connectors, 'roster' | 'signIns'>
  run: Pick<Run, 'open'>
  clock: Clock
  say?(line: string): void
}

/** So long the person may take. */
const patienceMs = 900_000
/** And so long the service, to give the token. */
const tokenMs = 60_000

/** Answers the exit code. */
export async function signIn(name: string, { connectors, run, clock, say = console.log }: SignInNeeds) {
  const { servers } = await connectors.roster.read()
  const server = servers.find((one) => one.name === name)
  if (!server?.url) {
    say(`There is no connector “${name}” that you could sign in to.`)
    return 1
  }
  const { transport } = server
  const { auth, Client, UnauthorizedError } = await import('@modelcontextprotocol/client')
  const state = randomBytes(24).toString('base64url')
  const answer = await listenForAnswer(state)
  // Known under another address it would be refused, so it makes itself known each time.
  const held: Held = { state, verifier: '' }
  const provider = heldProvider(held, answer.url, ({ href, protocol }) => {
    say(`Authorize \`${name}\` by opening this URL in your browser:\n${href}`)
    if (protocol === 'https:') run.open(href)
  })

  try {
    const [{ headers }, { url }] = await Promise.all([server.values(), server.target()])
    if (!url) return 1
    const line = await createRemote({ url, transport, headers, auth: provider }, clock)
    const asked = new Client({ name: 'ridavuz', version }, { logger: {} })
    try {
      await asked.connect(line)
      // Some ask for it only when something is done.
      const how = await auth(provider, { serverUrl: url, fetchFn: quietly(clock) }).catch(() => null)
      await asked.close()
      if (how !== 'REDIRECT') return 0
    } catch (error) {
      if (!(error instanceof UnauthorizedError)) throw error
    }
    const given = await Promise.race([answer.given, pause(clock, patienceMs)])
    if (!given) throw new Error('Nobody has signed in.')
    await Promise.race([line.finishAuth(given), pause(clock, tokenMs)])
    const { client, tokens } = held
    if (!client || !tokens) throw new Error('It has given no token.')
    const now = (await connectors.roster.read()).servers.find((one) => one.name === name)
    if (now?.url !== server.url) throw new Error('The connector was removed or changed meanwhile.')
    await connectors.signIns.keep({ name, url: server.url }, { client, tokens }, true)
    answer.tell('You are signed in. You can close this page and go back to Ridavuz.')
    return 0
  } catch (error) {
    const { message } = error as Error
    say(`The sign-in has failed: ${message}`)
    answer.tell('The sign-in has failed. Go back to Ridavuz and try again.')
    return 1
  } finally {
    await answer.close()
  }
}
