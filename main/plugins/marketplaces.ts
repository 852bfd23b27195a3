/** Tells the Engines of the catalog that comes with the application. */
import { createHash } from 'node:crypto'
import { join, resolve } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import { marketplaceLines } from '#core/engine/plugins.ts'
import { createEngineCalls } from '#main/connectors/engineCalls.ts'
import type { EngineNeeds } from '#main/engine/needs.ts'
import { readOwnFile } from '#main/files/files.ts'
import type { WindowContext } from '#main/windows/context.ts'

/**
 * build and environment say where the catalog lies; the rest serves the calls to the Engine.
 */
export interface MarketplacesNeeds extends Pick<EngineNeeds, 'send' | 'clock' | 'environment' | 'build'> {
  logError(context: string, error: unknown): void
}

const name = 'ridavuz'
const path = '/v1/apps/marketplaces'

export function createMarketplaces(needs: MarketplacesNeeds) {
  const { environment, build, logError } = needs
  const { callEngineJson } = createEngineCalls(needs)
  // The end of the queue. It starts out settled, so the first call needn't wait.
  let last: Promise<unknown> = Promise.resolve()

  /** Beside the program, or where a checkout has it. */
  function findMarketplace() {
    // A relative folder is taken from the working directory, since the Engine gets the full path
    // of the file.
    const named = environment.RIDAVUZ_MARKETPLACE_DIR?.trim()
    // The catalog beside the program wins; the named folder counts only when that one is missing
    // or gives no text.
    for (const folder of [build.resources && join(build.resources, 'marketplace'), named && resolve(named)]) {
      const file = folder ? join(folder, 'marketplace.json') : ''
      const text = file && readOwnFile(file)
      // The hash tells a changed catalog from a known one at the same path.
      if (text) return { file, sha256: createHash('sha256').update(text).digest('hex') }
    }
    return null
  }

  async function register(window: WindowContext): Promise<boolean> {
    const ours = findMarketplace()
    if (!ours) return false
    const { file, sha256 } = ours
    try {
      const list = await callEngineJson(window, 'GET', path)
      const { marketplaces } = marketplaceLines[`GET ${path}`].answer.parse(list)
      const known = marketplaces.find((one) => one.name === name)
      // An Engine that says nothing of what it has read reads the file each time.
      if (known?.source_path === file && (known.sha256 ?? sha256) === sha256) return true
      // An entry with another path or hash is removed before ours is added. If the second call
      // fails, the next attempt finds no entry and only posts.
      if (known) await callEngineJson(window, 'DELETE', `${path}/${name}`)
      await callEngineJson(window, 'POST', path, { body: { name, path: file } })
      return true
    } catch (error) {
      // A failed call to the Engine is logged and answered with false, so it doesn't hold up those
      // that wait in the queue.
      logError('bundled marketplace', error)
      return false
    }
  }

  /** One after the other, since all Engines have one list. */
  function ensureBuiltInMarketplaces(window: WindowContext): Promise<boolean> {
    // Registers only after the call before has finished. Two windows that ask at once would
    // otherwise both read the list before either had changed it, and both would post.
    const registered = last.then(() => register(window))
    last = registered
    return registered
  }

  return {
    handlers: { 'vl:ensure-marketplace': ensureBuiltInMarketplaces } satisfies Partial<Handlers<WindowContext>>,
  }
}
