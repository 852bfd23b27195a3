import type { ShownItem, ShownMenu } from '#core/drawn/messages.ts'
import { icon, make } from './dom.ts'

/** Room between a menu and the window's edge. */
const edge = 8

interface Level {
  element: HTMLElement
  items: HTMLElement[]
  /** The item that it belongs to; null for the first menu or the bar. */
  opener: HTMLElement | null
}

/**
 * A menu bar or a menu, with its submenus. By key: arrows, Home and End, the first letter of an item, Enter or Space,
 * Escape for one step back; Alt, F10 and Tab leave. `done` hears the place of the chosen item, or null, once.
 */
export function drawMenu(shown: ShownMenu, done: (at: string | null) => void) {
  const bar = shown.at === 'bar'
  const inner = new WeakMap<HTMLElement, ShownItem[]>()
  const places = new WeakMap<HTMLElement, string>()
  const levels: Level[] = []
  let ended = false

  const element = make('div', { class: 'room' })
  // The press that leaves the menu is over before the page is there again, and takes nobody's focus.
  element.addEventListener('mousedown', (event) => event.preventDefault())
  for (const type of ['click', 'contextmenu'])
    element.addEventListener(type, (event) => event.target === element && end(null))

  function end(at: string | null) {
    if (ended) return
    ended = true
    done(at)
  }

  function drawItem(item: ShownItem, inBar: boolean): HTMLElement {
    if (item.at === null) return make('hr', {})
    const check = item.checked !== null
    const row = make(
      'button',
      {
        class: 'item',
        type: 'button',
        role: check ? 'menuitemcheckbox' : 'menuitem',
        tabindex: -1,
        'aria-checked': check ? String(item.checked) : null,
        'aria-disabled': item.enabled ? null : 'true',
        'aria-haspopup': item.items ? 'menu' : null,
        'aria-expanded': item.items ? 'false' : null,
        'aria-keyshortcuts': item.keyNames || null,
      },
      check && make('span', { class: 'check' }, item.checked ? icon('check') : ''),
      make('span', { dir: 'auto' }, item.label),
      !inBar && item.keys && make('span', { class: 'keys', 'aria-hidden': 'true' }, item.keys),
      !inBar && item.items && make('span', { class: 'keys' }, icon('into', 14)),
    )
    places.set(row, item.at)
    if (item.items) inner.set(row, item.items)
    return row
  }

  function add(items: ShownItem[], role: 'menubar' | 'menu', name: string | null, opener: HTMLElement | null): Level {
    const list = make(
      'div',
      { class: role, role, 'aria-label': name },
      ...items.map((item) => drawItem(item, role === 'menubar')),
    )
    const level = { element: list, items: [...list.querySelectorAll<HTMLElement>('.item')], opener }
    levels.push(level)
    element.append(list)
    return level
  }

  function closeFrom(depth: number) {
    for (const level of levels.splice(depth)) {
      level.opener?.setAttribute('aria-expanded', 'false')
      level.element.remove()
    }
  }

  /** Opens what an item holds, beside it, or below it in the bar. */
  function openInner(item: HTMLElement, focusFirst: boolean) {
    const depth = levels.findIndex(({ items }) => items.includes(item)) + 1
    const items = inner.get(item)
    if (levels[depth]?.opener !== item) {
      closeFrom(depth)
      if (!items || item.ariaDisabled === 'true') return
      item.setAttribute('aria-expanded', 'true')
      const { element: list } = add(items, 'menu', item.textContent ?? '', item)
      const at = item.getBoundingClientRect()
      if (bar && depth === 1) {
        // It never covers the bar: where it is too long, it scrolls.
        list.style.maxHeight = `${innerHeight - at.bottom - edge - edge}px`
        put(list, at.left, at.bottom + edge, at.right, at.top - edge)
      } else put(list, at.right, at.top - 4, at.left, at.bottom + 4)
    }
    if (focusFirst) levels[depth]?.items[0]?.focus()
  }

  /** Puts a menu with its corner at x, y; where it has no room, with the opposite corner at the other point. */
  function put(list: HTMLElement, x: number, y: number, otherX: number, otherY: number) {
    const { width, height } = list.getBoundingClientRect()
    const within = (start: number, length: number, other: number, room: number) => {
      const wanted =
        start + length <= room - edge ? start : other - length >= edge ? other - length : room - edge - length
      return Math.max(edge, wanted)
    }
    list.style.left = `${within(x, width, otherX, innerWidth)}px`
    list.style.top = `${within(y, height, otherY, innerHeight)}px`
  }

  function choose(item: HTMLElement) {
    if (item.ariaDisabled === 'true') return
    if (inner.has(item)) openInner(item, true)
    else end(places.get(item) ?? null)
  }

  /** The neighbour in the bar, with its menu open if this one's is. */
  function besideInBar(step: number) {
    const { items } = levels[0]!
    const from = items.findIndex((item) => item === levels[1]?.opener || item === focused())
    const next = items[(from + step + items.length) % items.length]!
    const wasOpen = levels.length > 1
    closeFrom(1)
    next.focus()
    if (wasOpen) openInner(next, true)
  }

  const focused = () => (element.getRootNode() as ShadowRoot).activeElement as HTMLElement | null

  element.addEventListener('keydown', (event) => {
    // Everything stays here: no key of the page, the shell or the browser works while a menu is open.
    event.preventDefault()
    const item = focused()
    const depth = Math.max(
      0,
      levels.findIndex(({ items }) => items.includes(item!)),
    )
    const { items } = levels[depth]!
    const at = items.indexOf(item!)
    const inBar = bar && depth === 0
    const to = (index: number) => items[(index + items.length) % items.length]?.focus()
    const { key } = event
    if (key === 'Escape') {
      const { opener } = levels[depth]!
      if (!opener) return end(null)
      closeFrom(depth)
      opener.focus()
    } else if (key === 'Tab' || key === 'F10') end(null)
    else if (key === 'Home') to(0)
    else if (key === 'End') to(-1)
    else if (key === 'Enter' || key === ' ') item && choose(item)
    else if (inBar) {
      if (key === 'ArrowRight') besideInBar(1)
      else if (key === 'ArrowLeft') besideInBar(-1)
      else if (key === 'ArrowDown' && item) openInner(item, true)
      else if (key === 'ArrowUp' && item) {
        openInner(item, false)
        levels[1]?.items.at(-1)?.focus()
      } else if (findLetter(items, at, key)) choose(focused()!)
    } else if (key === 'ArrowDown') to(at + 1)
    else if (key === 'ArrowUp') to(at < 0 ? -1 : at - 1)
    else if (key === 'ArrowRight') {
      if (item && inner.has(item)) openInner(item, true)
      else if (bar) besideInBar(1)
    } else if (key === 'ArrowLeft') {
      const { opener } = levels[depth]!
      if (bar && depth === 1) besideInBar(-1)
      else if (opener) {
        closeFrom(depth)
        opener.focus()
      }
    } else findLetter(items, at, key)
  })

  function findLetter(items: HTMLElement[], from: number, key: string): boolean {
    if (key.length !== 1) return false
    for (let step = 1; step <= items.length; step++) {
      const item = items[(from + step) % items.length]!
      const first = item.textContent?.trim()[0] ?? ''
      // "U" also finds "Úpravy".
      if (first.localeCompare(key, undefined, { sensitivity: 'base' }) !== 0) continue
      item.focus()
      return true
    }
    return false
  }

  // Alt alone opened the bar, and closes it.
  let altAlone = false
  element.addEventListener('keydown', (event) => {
    altAlone = event.key === 'Alt' && !event.repeat
  })
  element.addEventListener('keyup', (event) => {
    event.preventDefault()
    if (event.key === 'Alt' && altAlone) end(null)
  })

  const itemAt = (event: Event) => (event.target as Element).closest<HTMLElement>('.item')
  element.addEventListener('pointermove', (event) => {
    const item = itemAt(event)
    if (!item || item === focused()) return
    item.focus()
    // In the bar a menu follows the pointer once one is open.
    if (!bar || !levels[0]!.items.includes(item) || levels.length > 1) openInner(item, false)
  })
  element.addEventListener('click', (event) => {
    const item = itemAt(event)
    if (!item) return
    // A press on an open menu's own name closes it again.
    if (bar && levels[1]?.opener === item) closeFrom(1)
    else choose(item)
  })

  return {
    element,
    end,
    /** To be called once it stands in the page. */
    start() {
      const first = add(shown.items, bar ? 'menubar' : 'menu', null, null)
      if (shown.at !== 'bar') put(first.element, shown.at.x, shown.at.y, shown.at.x, shown.at.y)
      first.items[0]?.focus()
    },
  }
}
