/** Makes an emulator on an element, and keeps it in step with the page's look. */
import { FitAddon } from '@xterm/addon-fit'
import { SearchAddon } from '@xterm/addon-search'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { themeForMode, terminalType } from './theme.ts'

export interface Emulator {
  term: Terminal
  search: SearchAddon
  /** Gives it as many rows and columns as there is room for. */
  adjust(): void
  dispose(): void
}

const lookOfPage = [
  'data-theme',
  'data-contrast',
  'data-font',
  'data-font-size',
  'data-screen-reader',
  'style',
  'class',
]

function terminalOptionsFromDocument() {
  const root = document.documentElement
  const style = getComputedStyle(root)
  const { fontFamily, fontSize, rowHeight } = terminalType(style)
  return {
    ...{ fontFamily, fontSize },
    lineHeight: rowHeight / heightOf(`${fontSize}px ${fontFamily}`),
    screenReaderMode: root.dataset.screenReader === 'on',
    theme: themeForMode(style, root.dataset.theme === 'light' ? 'light' : 'dark'),
  }
}

/** What the emulator multiplies: the height that the font itself asks for, in whole pixels. */
function heightOf(font: string): number {
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return 17
  context.font = font
  const { fontBoundingBoxAscent: above, fontBoundingBoxDescent: below } = context.measureText('W')
  // A little less, so that no rounding takes a pixel from the row.
  return Math.ceil(above + below) - 0.001 || 17
}

export async function createEmulator(element: HTMLElement, label: string): Promise<Emulator> {
  // It measures its letters once.
  const { fontFamily, fontSize } = terminalType(getComputedStyle(document.documentElement))
  await document.fonts.load(`${fontSize}px ${fontFamily}`).catch(() => {})

  const term = new Terminal({
    ...terminalOptionsFromDocument(),
    scrollback: 5000,
    cursorBlink: false,
    cursorStyle: 'bar',
    // The named colours are made to be read on the ground. On each other, as in many a status line, they can't.
    minimumContrastRatio: 4.5,
    // For the width of letters.
    allowProposedApi: true,
  })
  const fitting = new FitAddon()
  const search = new SearchAddon()
  term.loadAddon(fitting)
  term.loadAddon(search)
  // Shells and editors give pictures two columns. Were it one, what is typed after them would show in the wrong place.
  term.loadAddon(new Unicode11Addon())
  term.unicode.activeVersion = '11'
  term.open(element)
  term.textarea?.setAttribute('aria-label', label)

  function adjust() {
    if (element.clientWidth === 0 || element.clientHeight === 0) return
    try {
      fitting.fit()
    } catch {
      // It is being laid out; the next change of its size fits it.
    }
  }
  const watcher = new MutationObserver(() => {
    Object.assign(term.options, terminalOptionsFromDocument())
    adjust()
  })
  watcher.observe(document.documentElement, { attributeFilter: lookOfPage })
  const sizes = new ResizeObserver(adjust)
  sizes.observe(element)
  adjust()

  return {
    ...{ term, search, adjust },
    dispose() {
      watcher.disconnect()
      sizes.disconnect()
      term.dispose()
    },
  }
}
