/** What only a page knows of the person: when they last pressed something, where they want a menu, if they like it dark. */
import { afterPage, fieldOf } from './afterPage.ts'

const tellEvery = 1000

export function watchPerson(tell: (what: string, ...values: unknown[]) => void) {
  let press = Number.NEGATIVE_INFINITY
  let told = press
  for (const type of ['pointerdown', 'keydown']) {
    window.addEventListener(
      type,
      (event) => {
        if (!event.isTrusted) return
        press = performance.now()
        if (press - told < tellEvery) return
        told = press
        tell('press')
      },
      { capture: true, passive: true },
    )
  }

  noBrowserMenu((event) => {
    const { clientX, clientY } = event as MouseEvent
    const field = fieldOf(event)
    tell('context', { x: clientX, y: clientY, editable: !!field, selection: selectedText(field) })
  })

  const dark = matchMedia('(prefers-color-scheme: dark)')
  dark.addEventListener('change', () => tell('dark', dark.matches))
  tell('dark', dark.matches)

  return { sincePress: () => performance.now() - press }
}

/** The browser's own menu has nothing for an application. Who shows another one prevents this. */
export function noBrowserMenu(wanted: (event: Event) => void) {
  afterPage('contextmenu', (event) => {
    event.preventDefault()
    wanted(event)
  })
}

function selectedText(field: Element | null): string {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    // Fields without text (a checkbox) know of no selection; what is written in dots isn't copied.
    if (field.type === 'password') return ''
    return field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
  }
  return getSelection()?.toString() ?? ''
}
