/**
 * While a handler waits (for a dialog, an answer, a file), the window can close or open another folder, its Engine can
 * restart, and another person can sign in. A fence remembers all this before the wait and tells after it what still
 * holds:
 *
 * ```ts
 * const before = fence(window)
 * const path = await shell.dialogs.save(window.window, { name })
 * if (!before.holds('window', 'folder')) return 'failed'
 * ```
 */
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { EngineConnection } from '#main/engine/view.ts'
import type { WindowContext } from '#main/windows/context.ts'

/**
 * `page` is the document that asked: a reload makes another one. `person` may be served by another Engine by now, and
 * doesn't hold while nobody can say who is signed in.
 */
export type Fenced = 'window' | 'page' | 'folder' | 'engine' | 'connection' | 'person'

export interface Fence {
  readonly folder: string | null
  readonly engine: EngineSupervisor | null
  /** How the window's Engine was reached; null when it wasn't ready. */
  readonly connection: EngineConnection | null
  /** Who was signed in; null when nobody was, or nobody could tell. */
  readonly person: string | null
  /** Whether these are as they were; without a name, all of them. A window holds as long as it is open. */
  holds(...things: Fenced[]): boolean
}

export interface FenceNeeds {
  accountEngineFor(window: WindowContext): EngineSupervisor | null
  accountIdOf(engine: EngineSupervisor | null): string | null
}

export type RaiseFence = ReturnType<typeof createFences>

const everything: Fenced[] = ['window', 'page', 'folder', 'engine', 'connection', 'person']

export function createFences({ accountEngineFor, accountIdOf }: FenceNeeds) {
  return (window: WindowContext): Fence => {
    const { folder, engine } = window
    const { document } = window.window.page.mainFrame
    const connection = engine?.connection() ?? null
    const personNow = () => accountIdOf(accountEngineFor(window))
    const person = personNow()
    const still: Record<Fenced, () => boolean> = {
      window: () => !window.window.closed,
      page: () => !window.window.closed && window.window.page.mainFrame.document === document,
      folder: () => window.folder === folder,
      engine: () => window.engine === engine,
      connection() {
        const now = window.engine === engine ? engine?.connection() : null
        return now?.endpoint.href === connection?.endpoint.href && now?.token === connection?.token
      },
      person: () => personNow() === person,
    }
    return {
      folder,
      engine,
      connection,
      person,
      holds: (...things) => (things.length > 0 ? things : everything).every((thing) => still[thing]()),
    }
  }
}
