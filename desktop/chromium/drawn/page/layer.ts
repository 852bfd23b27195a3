/**
 * What the shell draws over an application page: the veil of a page that waits for a dialog, and menus. It runs in a
 * script world apart from the page's, below a closed shadow root; a modal dialog element keeps everything else still
 * and gives the focus back when it closes.
 */
import tokens from '#core/look/tokens.css?inline'
import type { LayerSays, Look, ShownMenu } from '#core/drawn/messages.ts'
import { make } from './dom.ts'
import styles from './layer.css?inline'
import { drawMenu } from './menu.ts'

type Say = (said: LayerSays) => void

const veils = new Map<number, () => void>()
let openMenu: { close(): void } | null = null

const ownEvents = 'keydown keyup keypress pointerdown pointerup mousedown mouseup click contextmenu wheel'.split(' ')

/** A still page with something on top, or only veiled. Nothing that happens inside is heard by the page's own code. */
function cover(name: string | null, content: Node | null): { dialog: HTMLDialogElement; remove(): void } {
  const host = make('div', {})
  // The page's style sheets reach the host, but never what is inside.
  host.style.setProperty('display', 'contents', 'important')
  const root = host.attachShadow({ mode: 'closed' })
  const { theme } = document.documentElement.dataset
  // A page without the application's style sheet (it is still loading, or broken) gets the values from here.
  const texts = hasTokens() ? [styles] : [forHost(tokens), styles]
  if (theme && !hasTokens()) host.dataset['theme'] = theme
  root.adoptedStyleSheets = texts.map((text) => {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(text)
    return sheet
  })
  const dialog = make('dialog', { class: !content && 'veil', 'aria-label': name })
  if (content) dialog.append(content)
  root.append(dialog)
  document.documentElement.append(host)
  for (const type of ownEvents) root.addEventListener(type, (event) => event.stopPropagation(), { passive: true })
  root.addEventListener('contextmenu', (event) => event.preventDefault())
  dialog.showModal()
  return {
    dialog,
    /** The focus goes back to where it was. */
    remove() {
      dialog.close()
      host.remove()
    },
  }
}

const hasTokens = () => getComputedStyle(document.documentElement).getPropertyValue('--glass-solid-fill') !== ''
const forHost = (css: string) =>
  css.replace(/:root((?:\[[^\]]*\]|:is\([^)]*\))+)/g, ':host($1)').replaceAll(':root', ':host')

export function veil(say: Say, id: number): Partial<Look> {
  if (!veils.has(id)) {
    closeMenu()
    const { dialog, remove } = cover(null, null)
    const touched = (event: Event) => {
      event.preventDefault()
      say({ kind: 'touched', id })
    }
    for (const type of ['pointerdown', 'keydown', 'cancel']) dialog.addEventListener(type, touched)
    veils.set(id, remove)
  }
  return look()
}

/** What the page shows of the person's choices. */
export function look(): Partial<Look> {
  const { dataset, lang } = document.documentElement
  const theme = dataset['theme']
  return { ...(theme === 'dark' || theme === 'light' ? { theme } : {}), ...(lang ? { locale: lang } : {}) }
}

export function unveil(_say: Say, id: number) {
  veils.get(id)?.()
  veils.delete(id)
}

export function menu(say: Say, shown: ShownMenu) {
  closeMenu()
  const { id } = shown
  const drawn = drawMenu(shown, (at) => {
    // The focus is back in the page before the host acts on it.
    closing()
    say(at === null ? { kind: 'closed', id } : { kind: 'chosen', id, at })
  })
  const { remove } = cover(shown.name, drawn.element)
  const closing = () => {
    if (openMenu === entry) openMenu = null
    remove()
  }
  const entry = { close: () => drawn.end(null) }
  openMenu = entry
  drawn.start()
}

function closeMenu() {
  openMenu?.close()
}
