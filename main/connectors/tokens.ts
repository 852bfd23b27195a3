/**
 * Access tokens of connectors, in one encrypted file. No page ever gets one. An Engine finds them in its environment, each
 * in a variable of its own, but only those that the person has saved or unlocked since the application has started.
 */
import { createHash } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { connectorLines } from '#core/engine/connectors.ts'
import type { ConnectorTokenAnswer, ConnectorTokenCommand } from '#core/records/connectors.ts'
import { z } from '#core/schema.ts'
import type { EngineRegistry } from '#main/engine/engine.ts'
import type { SecureFiles } from '#main/prefs/secureFiles.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { type EngineCalls, serverPath, serversPath } from './engineCalls.ts'

export interface TokensNeeds extends SecureFiles, Pick<EngineCalls, 'callEngineJson'> {
  clock: Clock
  userData: string
  restartEnginesToApply: EngineRegistry['restartEnginesToApply']
  logError(context: string, error: unknown): void
}

const patienceMs = 60_000

const Stored = z.record(z.string(), z.string())
const Servers = connectorLines[`GET ${serversPath}`].answer

/** The Engine makes the same name, and gives a connector no token but its own. */
export const connectorTokenVariable = (server: string) =>
  `RIDAVUZ_MCP_TOKEN_${createHash('sha256').update(server).digest('hex').slice(0, 12).toUpperCase()}`

export function createConnectorTokens(needs: TokensNeeds) {
  const { clock, userData, readSecureFile, writeSecureFile, secureStorageAvailable, callEngineJson, logError } = needs
  const path = join(userData, 'connectors', 'tokens.bin')
  /** Null until they were read in this run. */
  let tokens: ReadonlyMap<string, string> | null = null
  const unlocked = new Set<string>()
  let last: Promise<unknown> = Promise.resolve()

  async function read(): Promise<ReadonlyMap<string, string>> {
    if (tokens) return tokens
    const stored = Stored.safeParse((await readSecureFile(path)) ?? {})
    if (!stored.success) throw new Error('Invalid connector storage')
    tokens = new Map(Object.entries(stored.data))
    return tokens
  }

  async function keep(next: ReadonlyMap<string, string>) {
    if (next.size > 0) await writeSecureFile(path, Object.fromEntries(next))
    else rmSync(path, { force: true })
    tokens = next
  }

  function answer(server: string, applied: ConnectorTokenAnswer['applied'] | null): ConnectorTokenAnswer {
    const saved = tokens?.has(server) ?? false
    const locked = tokens === null || (saved && !unlocked.has(server))
    return { ok: applied !== null, saved, locked, applied: applied ?? 'none' }
  }

  async function unlock(server: string) {
    if (!(await read()).has(server)) return 'none'
    unlocked.add(server)
    return needs.restartEnginesToApply()
  }

  /** Answers null when it can't be done. */
  async function change(window: WindowContext, isHere: () => boolean, server: string, token: string | null) {
    const known = await read()
    const { engine } = window
    if (engine) await whenSettled(window, engine, clock)
    if (!isHere() || window.engine !== engine || !(await secureStorageAvailable())) return null
    const { revision, servers } = Servers.parse(await callEngineJson(window, 'GET', serversPath))
    const listed = servers.find(({ name }) => name === server)
    // One that was removed leaves nothing behind.
    const isGone = !listed && token === null
    if (!isGone) {
      if (!listed?.url || !listed.writable || !isHere()) return null
      const body = { bearer_token_env_var: token === null ? null : connectorTokenVariable(server) }
      await callEngineJson(window, 'PATCH', serverPath(server), { revision, body })
    }
    const next = new Map(known)
    if (token === null) next.delete(server)
    else next.set(server, token)
    if (token !== null || known.has(server)) await keep(next)
    const wasGiven = unlocked.delete(server)
    if (token !== null) unlocked.add(server)
    return isGone || (token === null && !wasGiven) ? 'none' : needs.restartEnginesToApply()
  }

  async function run(window: WindowContext, folder: string | null, { command, server, token }: ConnectorTokenCommand) {
    const isHere = () => !window.window.closed && window.folder === folder
    if (!isHere()) return answer(server, null)
    try {
      switch (command) {
        case 'has':
          // Where there are none, nobody has to be asked for the password of the keyring.
          if (!existsSync(path)) await read()
          return answer(server, 'none')
        case 'unlock':
          return answer(server, await unlock(server))
        case 'set':
          return answer(server, token ? await change(window, isHere, server, token) : null)
        case 'clear':
          return answer(server, await change(window, isHere, server, null))
      }
    } catch (error) {
      logError('connector token', error)
      return answer(server, null)
    }
  }

  return {
    /** One after the other: each builds on what the one before has stored. */
    connectorTokenCommand(window: WindowContext, command: ConnectorTokenCommand): Promise<ConnectorTokenAnswer> {
      const { folder } = window
      const answered = last.then(() => run(window, folder, command))
      last = answered
      return answered
    },
    /** For each Engine that starts. */
    connectorTokenEnv: (): Environment =>
      Object.fromEntries([...unlocked].map((server) => [connectorTokenVariable(server), tokens?.get(server)])),
  }
}

/** An Engine that is just starting can't be asked yet. */
function whenSettled({ window }: WindowContext, engine: NonNullable<WindowContext['engine']>, clock: Clock) {
  const isSettled = () => window.closed || !['starting', 'reconnecting'].includes(engine.view.state)
  if (isSettled()) return
  return new Promise<void>((done) => {
    const look = () => isSettled() && end()
    const ends = [engine.onChange(look), window.onClosed(look), clock.after(patienceMs, end)]
    function end() {
      for (const stop of ends) stop()
      done()
    }
  })
}
