/**
 * A grant lets one frame of one window show one plugin's interface. It holds as long as everything stays as it was when
 * the page asked: the document, the Engine's address and key, and the person. Once withdrawn it never comes back, and
 * the page asks for another.
 */
import type { Clock } from '#core/clock.ts'
import type { PluginUiMount } from '#core/plugins/records.ts'
import { createSignal, type Signal } from '#core/signal.ts'
import type { Frame, Page } from '#desktop/shell.ts'
import { createFences } from '#main/bridge/fence.ts'
import type { EngineRegistry, EngineSupervisor } from '#main/engine/engine.ts'
import type { EngineConnection } from '#main/engine/view.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface Grant extends EngineConnection {
  readonly id: string
  readonly window: WindowContext
  /** Whether all is as it was. */
  holds(): boolean
  /** Tells whatever is under way for it that it was withdrawn. */
  readonly ended: Signal
  /** What the Engine has said of the interface. */
  ui: PluginUi | null
  /** The frame that it is bound to, with the document that it showed then. */
  frame: Pick<Frame, 'id' | 'document'> | null
}

export interface PluginUi {
  mount: PluginUiMount
  revision: string
  /** The address of the document that holds the interface. */
  hostUrl: string
}

export type BoundGrant = Grant & { ui: PluginUi; frame: NonNullable<Grant['frame']> }

export const isBound = (grant: Grant): grant is BoundGrant => grant.ui !== null && grant.frame !== null

export interface GrantsNeeds {
  clock: Clock
  random(bytes: number): Uint8Array
  engines: Pick<EngineRegistry<WindowContext>, 'accountEngineFor'>
  account: {
    accountIdOf(engine: EngineSupervisor | null): string | null
    isAccountKnown(engine: EngineSupervisor | null): boolean
  }
}

export type Grants = ReturnType<typeof createGrants>

const grantLimit = 64
const retiredFrameLimit = 256
const bindMs = 20_000

export function createGrants({ clock, random, engines, account }: GrantsNeeds) {
  const { accountEngineFor } = engines
  const raiseFence = createFences({ accountEngineFor, accountIdOf: account.accountIdOf })
  const live = new Map<string, Grant>()
  /** The frames of withdrawn grants, as long as their page keeps them. */
  const retiredFrames = new WeakMap<Page, Set<string>>()

  /** Holds until another person is known to be signed in. That nobody can tell for a moment is no change. */
  function accountFence(window: WindowContext) {
    const read = () => {
      const engine = accountEngineFor(window)
      return account.isAccountKnown(engine) ? account.accountIdOf(engine) : undefined
    }
    let person = read()
    return () => {
      const now = read()
      if (person === undefined) person = now
      return now === undefined || now === person
    }
  }

  /** Answers why not when there can't be another one. */
  function createGrant(window: WindowContext): Grant | string {
    const connection = window.engine?.connection()
    if (!connection || window.window.closed || live.size >= grantLimit) return 'engine or grant slot unavailable'
    const { page } = window.window
    const frames = new Set(page.frames().map(({ id }) => id))
    const retired = [...(retiredFrames.get(page) ?? [])].filter((id) => frames.has(id))
    retiredFrames.set(page, new Set(retired))
    if (retired.length >= retiredFrameLimit) return 'retired frame limit reached'

    const before = raiseFence(window)
    const isSamePerson = accountFence(window)
    const grant: Grant = {
      ...connection,
      id: Buffer.from(random(32)).toString('hex'),
      window,
      holds: () => before.holds('window', 'page', 'connection') && isSamePerson(),
      ended: createSignal(),
      ui: null,
      frame: null,
    }
    live.set(grant.id, grant)
    clock.after(bindMs, () => {
      if (!grant.frame) retireGrant(grant)
    })
    return grant
  }

  const isGrantActive = (grant: Grant) => live.has(grant.id) && grant.holds()

  function retireGrant({ id, window, frame, ended }: Grant) {
    if (!live.delete(id)) return
    const { page } = window.window
    ended.tell()
    if (frame) retiredFrames.set(page, new Set(retiredFrames.get(page)).add(frame.id))
    page.push('vl:plugin-ui-retired', id)
  }

  const grantsOf = (page: Page | null) => [...live.values()].filter(({ window }) => window.window.page === page)

  return {
    createGrant,
    isGrantActive,
    retireGrant,
    /** A grant of this window; null when it is another's, or withdrawn. */
    find(window: WindowContext, id: string) {
      const grant = live.get(id)
      return grant?.window === window ? grant : null
    },
    grantsOf,
    retireWindowGrants(page: Page) {
      for (const grant of grantsOf(page)) retireGrant(grant)
    },
    retireInactiveGrants(page: Page) {
      for (const grant of grantsOf(page)) if (!grant.holds()) retireGrant(grant)
    },
  }
}
