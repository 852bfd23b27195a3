/**
 * Shows a popup as a sheet: it comes from below, rests at one or more heights, and the hand moves it and flings it away.
 * Loaded when a popup may need it.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { injectStyleSheet, setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import { afterFirstPaint, afterFrame } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, PopupBindConfig, PopupController, PopupLayer } from '#renderer/kit/core/types.ts'
import { registerSheetProperties } from './progress.ts'
import './sheet.css'
import { createSheetController, type SheetController } from './sheetController.ts'
import type { SnapValue } from './snapPoints.ts'

export interface SheetConfig extends PopupBindConfig {
  /** "content" by itself. */
  snapPoints?: readonly SnapValue[]
  dismissible?(): boolean
  onSheet?(sheet: SheetController | null): void
  /** A submenu takes the place of what its parent shows: the parent's popup, and the entry that stays above it. */
  drillIn?(): readonly [HTMLElement | null, HTMLElement | null]
}

const sheets = new WeakMap<PopupLayer, SheetController>()

export const prepareVariables = () => afterFirstPaint(registerSheetProperties)

function sheetAround({ parent }: PopupLayer): SheetController | undefined {
  for (let at = parent; at; at = at.parent) if (sheets.has(at)) return sheets.get(at)
  return undefined
}

/** The browser's own backdrop of a popover, which is clear. */
function darkenBehind(host: HTMLElement) {
  const slot = host.dataset['slot']
  if (!slot) return
  const css = `@layer ui-sdk { :where([data-slot="${slot}"])::backdrop { background: var(--sheet-backdrop, rgb(0 0 0 / 0.2)) } }`
  injectStyleSheet(host.ownerDocument, `ui-sdk-sheet-${slot}`, css)
}

export function presentSheet(el: HTMLElement, popup: PopupController, config: SheetConfig): Cleanup {
  // It has no place beside anything.
  const { position: _, ...shared } = config
  if (config.drillIn) return drillIn(el, popup, shared)
  const host = el.parentElement!
  let sheet: SheetController | null = null
  registerSheetProperties()
  darkenBehind(host)

  function mount(layer: PopupLayer): Cleanup {
    const backdrop = () => config.backdrop?.() ?? null
    const mine = createSheetController(el, {
      host,
      backdrop,
      snapPoints: config.snapPoints ?? ['content'],
      dismissible: () => config.dismissible?.() ?? true,
      parent: sheetAround(layer),
      onDismiss(event) {
        popup.requestClose('swipe', event)
        // Whoever refuses that gets it back.
        afterFrame(() => layer.active() && sheet === mine && mine.comeBack())
      },
      // It is refused, and its owner hears of it.
      onDismissAttempt: (event) => popup.requestClose('swipe', event),
    })
    sheet = mine
    sheets.set(layer, mine)
    config.onSheet?.(mine)
    const shade = backdrop() ? 'transparent' : getComputedStyle(el).getPropertyValue('--sheet-backdrop')
    const undoShade = shade ? setStyleTemporarily(host, '--sheet-backdrop', shade) : () => {}
    const stops = [
      listen(el, 'focusin', ({ target }) => {
        if ((target as Element).matches('input, textarea')) makeRoom(mine)
      }),
      // What the keys come to may still lie below the window.
      listen(el, 'keydown', () => {
        afterFrame(() => {
          if (sheet === mine && bringIntoList(el)) makeRoom(mine)
        })
      }),
    ]
    if (layer.active()) mine.open(popup.opener() !== 'initial')
    return () => {
      for (const stop of stops) stop()
      sheets.delete(layer)
      sheet = null
      mine.destroy()
      config.onSheet?.(null)
      undoShade()
    }
  }

  return popup.bind(el, { ...shared, host: () => host, onShow: mount, onClose: () => sheet?.close() })
}

const makeRoom = (sheet: SheetController) => sheet.snapTo(sheet.snapPoints().at(-1)!.value, 'imperative')

/** Answers whether what the keys have come to lies below the window. A sheet half way keeps its lists from scrolling. */
function bringIntoList(el: HTMLElement): boolean {
  const at = el.querySelector('[data-highlighted]') ?? el.ownerDocument.activeElement
  if (!at || at === el || !el.contains(at) || at.getBoundingClientRect().bottom <= window.innerHeight) return false
  let list = at.parentElement!
  while (list !== el && list.scrollHeight <= list.clientHeight + 1) list = list.parentElement!
  list.scrollTop += Math.max(0, at.getBoundingClientRect().bottom - list.getBoundingClientRect().bottom)
  return true
}

function drillIn(el: HTMLElement, popup: PopupController, config: SheetConfig): Cleanup {
  const hidden: Cleanup[] = []
  const showOthers = () => {
    for (const undo of hidden.splice(0)) undo()
  }
  /** All but the submenu, its entry, and what they stand in. */
  function hideOthers() {
    showOthers()
    const [parent, trigger] = config.drillIn!()
    const stays = (child: Element) => [el, trigger].includes(child as HTMLElement)
    const walk = (around: Element) => {
      for (const child of around.children) {
        if (!(child instanceof HTMLElement) || stays(child)) continue
        if (child.contains(el) || child.contains(trigger)) walk(child)
        else hidden.push(setStyleTemporarily(child, 'display', 'none'))
      }
    }
    if (parent) walk(parent)
  }
  const unbind = popup.bind(el, {
    ...config,
    inline: true,
    onShow() {
      hideOthers()
      return showOthers
    },
    onClose() {
      showOthers()
      el.hidden = true
    },
  })
  return () => {
    unbind()
    showOthers()
  }
}
