/**
 * Shortcuts of the kit's components. One listener serves them all and decides which one runs: what lies nearer wins, and
 * beneath a modal dialog everything rests.
 */
import { chordHasModifier, chordHint, eventMatchesChord, normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { eventTarget, HAS_DOM, isApplePlatform, isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { activeLayers, isInPopupElement, layerContaining } from './layers.ts'
import { isInPersistentElement } from './persistent.ts'

export interface ShortcutOptions {
  /** The element that the shortcut belongs to: it works only while that one can be used. */
  layer?: Element | null | (() => Element | null | undefined)
  when?(): boolean
  /** Works only while this scope is switched on. */
  scope?: string
  /** Also while typing, for a chord that could be typed. */
  allowInInput?: boolean
  description?: string
}

interface Shortcut {
  id: number
  keys: string | (() => string | null | undefined)
  handler(event: KeyboardEvent): void
  options: ShortcutOptions
}

export interface ActiveShortcut {
  keys: string
  hint: string
  ariaKeyshortcuts: string
  description?: string
  scope?: string
}

export interface ShortcutRegistry {
  register(keys: Shortcut['keys'], handler: Shortcut['handler'], options?: ShortcutOptions): Cleanup
  list(): ActiveShortcut[]
  setScope(scope: string, on: boolean): void
  isScopeActive(scope: string): boolean
  destroy(): void
}

const buttonTypes = new Set(['button', 'checkbox', 'radio', 'submit', 'reset', 'range', 'color', 'file', 'image'])

export function isTypingTarget(el: unknown): boolean {
  if (!(el instanceof HTMLElement)) return false
  if (el instanceof HTMLInputElement) return !buttonTypes.has(el.type)
  return el.isContentEditable || el instanceof HTMLTextAreaElement || el instanceof HTMLSelectElement
}

/** How near the element of a shortcut lies; null while it can't be used. */
function shortcutLayerOrder(layer: ShortcutOptions['layer']): number | null {
  if (layer === undefined) return 0
  const el = typeof layer === 'function' ? layer() : layer
  if (!el?.isConnected) return null
  if (isInPersistentElement(el)) return Number.POSITIVE_INFINITY
  return layerContaining(el)?.order ?? (isInPopupElement(el) ? null : 0)
}

const blockingOrder = () => activeLayers().findLast((layer) => layer.blocking)?.order ?? Number.NEGATIVE_INFINITY

const keysOf = ({ keys }: Shortcut) => (typeof keys === 'function' ? keys() : keys)

export function createShortcutRegistry(): ShortcutRegistry {
  const entries = new Set<Shortcut>()
  const scopes = new Set<string>()
  let registered = 0
  let stop: Cleanup | undefined

  /** The order of an entry that may run now, else null. */
  function activeOrder({ options }: Shortcut, blocked: number): number | null {
    if (options.scope !== undefined && !scopes.has(options.scope)) return null
    if (options.when && !options.when()) return null
    const order = shortcutLayerOrder(options.layer)
    return order === null || order < blocked ? null : order
  }

  function hear(event: KeyboardEvent) {
    if (event.defaultPrevented || event.repeat || isComposing(event)) return
    const matching = [...entries].filter((entry) => {
      const keys = keysOf(entry)
      return keys && eventMatchesChord(event, keys)
    })
    if (!matching.length) return
    const typing = isTypingTarget(eventTarget(event))
    const blocked = blockingOrder()
    let winner: { entry: Shortcut; order: number } | undefined
    for (const entry of matching) {
      if (typing && !entry.options.allowInInput && !chordHasModifier(keysOf(entry)!)) continue
      const order = activeOrder(entry, blocked)
      if (order !== null && (!winner || order >= winner.order)) winner = { entry, order }
    }
    if (!winner) return
    event.preventDefault()
    winner.entry.handler(event)
  }

  const rest = () => {
    stop?.()
    stop = undefined
  }

  return {
    register(keys, handler, options = {}) {
      const entry = { id: registered++, keys, handler, options }
      entries.add(entry)
      if (HAS_DOM) stop ??= listen(document, 'keydown', hear)
      return () => {
        entries.delete(entry)
        if (!entries.size) rest()
      }
    },
    list() {
      const blocked = HAS_DOM ? blockingOrder() : Number.NEGATIVE_INFINITY
      return [...entries].flatMap((entry) => {
        const keys = keysOf(entry)
        if (!keys || activeOrder(entry, blocked) === null) return []
        const { description, scope } = entry.options
        const hint = chordHint(keys, isApplePlatform())
        return [{ keys, hint, ariaKeyshortcuts: normalizeChord(keys), description, scope }]
      })
    },
    setScope(scope, on) {
      if (on) scopes.add(scope)
      else scopes.delete(scope)
    },
    isScopeActive: (scope) => scopes.has(scope),
    destroy() {
      entries.clear()
      scopes.clear()
      rest()
    },
  }
}

const registryKey = Symbol.for('ui-sdk.shortcuts@1')
const shared = globalThis as { [registryKey]?: ShortcutRegistry }

/** The one of the page, whoever else may have brought a copy of the kit. */
export const shortcutRegistry: ShortcutRegistry = (shared[registryKey] ??= createShortcutRegistry())

export const registerShortcut: ShortcutRegistry['register'] = (keys, handler, options) =>
  shortcutRegistry.register(keys, handler, options)
