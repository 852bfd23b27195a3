/** Publishes one Engine at a time for the browser's companion. Whatever is asked last holds. */
import type { ChromeTargetDescription } from '#core/records/chromeTarget.ts'
import type { ChromeSource, EngineSupervisor } from '#main/engine/supervisor.ts'
import { type ChromeTargetRecord, publishTarget, removeOwnTarget } from './target.ts'

export interface SelectorNeeds {
  /** The companion's folder; null where there can't be one. */
  folder: string | null
  describe(source: ChromeSource, signal: AbortSignal): Promise<ChromeTargetDescription>
}

export type ChromeTargetSelector = ReturnType<typeof createChromeTargetSelector>

export function createChromeTargetSelector({ folder, describe }: SelectorNeeds) {
  let pending: { owner: EngineSupervisor; abort: AbortController } | null = null
  let selected: { owner: EngineSupervisor; record: ChromeTargetRecord } | null = null
  let revision = 0

  /** `isCurrent` tells whether the window that asks still shows this Engine. */
  async function select(
    owner: EngineSupervisor,
    source: ChromeSource,
    isCurrent: () => boolean,
  ): Promise<'selected' | 'changed' | 'unavailable'> {
    pending?.abort.abort()
    const own = { owner, abort: new AbortController() }
    pending = own
    const holds = () => pending === own && isCurrent() && source.valid()
    try {
      if (!folder || process.platform === 'win32' || !holds()) return 'unavailable'
      const description = await describe(source, own.abort.signal)
      if (!holds()) return 'changed'
      const record = publishTarget(folder, description, { executable: source.executable, revision })
      selected = { owner, record }
      revision = record.selection_revision
      return 'selected'
    } catch {
      return pending === own ? 'unavailable' : 'changed'
    } finally {
      if (pending === own) pending = null
    }
  }

  /** Withdraws an Engine, or whichever it is. Its work goes on. */
  function release(owner: EngineSupervisor | null): 'disconnected' | 'unavailable' {
    const isMeant = (one: { owner: EngineSupervisor } | null) => one !== null && (owner === null || one.owner === owner)
    if (isMeant(pending)) {
      pending?.abort.abort()
      pending = null
    }
    if (!folder || !selected || !isMeant(selected)) return 'disconnected'
    try {
      removeOwnTarget(folder, selected.record)
      selected = null
      return 'disconnected'
    } catch {
      return 'unavailable'
    }
  }

  return { select, release }
}
