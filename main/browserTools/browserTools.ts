/**
 * The side browser as tools for the agent. An Engine reaches them over a server on this computer, each folder by a door of
 * its own.
 *
 *   identity.ts, register.ts   how an Engine learns of it and trusts it     server.ts, rpc.ts   the door
 *   acts.ts, pageScripts.ts    what is done in the browser                  inputs.ts           what it is told
 */
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import { type ActNeeds, createActs } from './acts.ts'
import { askForKey } from './askForKey.ts'
import { connectConnector } from './connectConnector.ts'
import { ToolInput } from './inputs.ts'
import { createRegistrations } from './identity.ts'
import { createRegistering } from './register.ts'
import { handleBrowserToolsRpc, type RunTool, type ToolAnswer } from './rpc.ts'
import { createToolsServer } from './server.ts'

export interface BrowserToolsNeeds extends ActNeeds, Pick<EngineNeeds, 'send'> {
  windowContexts: WindowContexts
  secrets: Pick<Redaction, 'registerSecret'>
  replay(): boolean
  logError(context: string, error: unknown): void
}

export function createBrowserTools(needs: BrowserToolsNeeds) {
  const { windowContexts, secrets, logError } = needs
  /** An agent stays in the window where it has begun. */
  const last = new Map<string, WindowContext>()

  function windowForFolder(folder: string): WindowContext | null {
    const all = liveContexts(windowContexts).filter((context) => context.folder === folder)
    const known = last.get(folder)
    const chosen = known && all.includes(known) ? known : (all.find(({ window }) => window.focused) ?? all[0])
    if (chosen) last.set(folder, chosen)
    else last.delete(folder)
    return chosen ?? null
  }

  const runBrowserTool: RunTool = async (folder, name, given, site, signal) => {
    const window = windowForFolder(folder)
    if (!window) throw new Error('No Ridavuz window is open for this folder.')
    const isStillThere = () => !signal?.aborted && windowForFolder(folder) === window
    const say = (text: string): ToolAnswer => ({ content: [{ type: 'text', text }] })
    if (name === 'ask_for_api_key') {
      const { provider } = ToolInput.ask_for_api_key.parse(given)
      return say(await askForKey(needs, window, provider, isStillThere))
    }
    if (name === 'connect_connector') {
      const { id } = ToolInput.connect_connector.parse(given)
      return say(await connectConnector(needs, window, id, isStillThere))
    }
    if (!Object.hasOwn(ToolInput, name)) throw new Error(`Unknown tool ${name}`)
    const known = name as Exclude<keyof typeof ToolInput, 'ask_for_api_key' | 'connect_connector'>
    const act = createActs(needs, window, folder, signal)[known]
    return act(ToolInput[known].parse(given) as never, site)
  }

  const registrations = createRegistrations(secrets)
  const server = createToolsServer({
    find: registrations.findRegisteredBrowserTools,
    answer: (folder, message, signal) => handleBrowserToolsRpc(folder, message, runBrowserTool, signal),
    logError,
  })
  const { watchEngineForBrowserTools } = createRegistering({ ...needs, port: server.browserToolsPort })
  return {
    loadBrowserIdentity: registrations.loadBrowserIdentity,
    makeBrowserRegistration: registrations.makeBrowserRegistration,
    watchEngineForBrowserTools,
    browserToolsPort: server.browserToolsPort,
    runBrowserTool,
  }
}
