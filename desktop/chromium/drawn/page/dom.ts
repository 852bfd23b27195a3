/** Plain elements in a few words. */

type Attributes = Record<string, string | number | boolean | null | undefined | ((event: never) => void)>
/**
 * The empty values let a caller write `condition && make(…)` in the middle of the children.
 */
type Child = Node | string | null | undefined | false

/** Makes an element. `on…` listens, true and false set and leave out, everything else is an attribute. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) {
    // The first two letters are cut off, so `onclick` listens to `click`.
    if (typeof value === 'function') element.addEventListener(name.slice(2), value as (event: Event) => void)
    else if (value !== false && value !== null && value !== undefined) {
      // True becomes an empty attribute, as `hidden` and `autofocus` want it. ARIA states need the
      // word itself, so callers pass the string 'true' for them.
      element.setAttribute(name, value === true ? '' : String(value))
    }
  }
  // Strings become text nodes, so a file name with angle brackets is shown as it is and not read
  // as markup. An empty string is kept; null, undefined and false are dropped.
  element.append(...children.filter((child): child is Node | string => !!child || child === ''))
  return element
}

/** Tab goes round inside the document: a window of the shell has nothing else to go to. */
export function goRound(event: KeyboardEvent) {
  if (event.key !== 'Tab' || event.defaultPrevented) return
  // With a dialog in the document, its own stops are the whole round.
  const within = document.querySelector('dialog') ?? document
  const all = [...within.querySelectorAll<HTMLElement>('button:enabled, input, select, [tabindex="0"]')]
  // What isn't rendered can't take the focus, and would be wrongly counted as the first or last
  // stop.
  const stops = all.filter((element) => element.checkVisibility())
  // Between the ends the browser moves the focus itself. With three stops, Tab on the third goes
  // to the first, and Shift+Tab on the first goes to the third. Without any stop the comparison is
  // with undefined, and nothing happens.
  if (document.activeElement !== stops.at(event.shiftKey ? 0 : -1)) return
  event.preventDefault()
  stops.at(event.shiftKey ? -1 : 0)?.focus()
}

/** Lucide's drawings (ISC licence), on a grid of 24. */
const drawings = {
  info: 'M2 12a10 10 0 1 0 20 0a10 10 0 1 0-20 0M12 16v-4M12 8h.01',
  question: 'M2 12a10 10 0 1 0 20 0a10 10 0 1 0-20 0M9 9.5a3 2.5 0 0 1 6 0c0 2-2 2-3 3.5M12 17h.01',
  warning: 'm21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3M12 9v4M12 17h.01',
  error: 'M2 12a10 10 0 1 0 20 0a10 10 0 1 0-20 0M15 9l-6 6M9 9l6 6',
  folder:
    'M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  new_folder:
    'M12 10v6M9 13h6M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z',
  file: 'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5',
  home: 'M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  desktop: 'M4 3h16a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM8 21h8M12 17v4',
  documents:
    'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5M10 9H8M16 13H8M16 17H8',
  downloads: 'M12 15V3M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4M7 10l5 5 5-5',
  drive:
    'M10 16h.01M2.212 11.577a2 2 0 0 0-.212.896V18a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-5.527a2 2 0 0 0-.212-.896L18.55 5.11A2 2 0 0 0 16.76 4H7.24a2 2 0 0 0-1.79 1.11zM21.946 12.013H2.054M6 16h.01',
  up: 'M5 12l7-7 7 7M12 19V5',
  hidden:
    'M2.062 12.348a1 1 0 0 1 0-.696 10.75 10.75 0 0 1 19.876 0 1 1 0 0 1 0 .696 10.75 10.75 0 0 1-19.876 0M9 12a3 3 0 1 0 6 0a3 3 0 1 0-6 0',
  check: 'M20 6 9 17l-5-5',
  into: 'M9 18l6-6-6-6',
}

/**
 * Taken from the keys above, so a new drawing is known at once and a misspelt name fails the type
 * check.
 */
export type IconName = keyof typeof drawings

/**
 * SVG elements need their namespace; `createElement` would make unknown HTML elements that draw
 * nothing. One unit of the grid is size / 24 pixels wide, so a stroke multiplied by 16 / size
 * comes out as 16 / 24 of `--icon-stroke` at 14 as well as at 32. The drawing is hidden from
 * screen readers, so a button with nothing else in it needs a label.
 */
export function icon(name: IconName, size = 16): SVGSVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  path.setAttribute('d', drawings[name])
  svg.append(path)
  const attributes = {
    class: 'icon',
    viewBox: '0 0 24 24',
    width: size,
    height: size,
    'aria-hidden': true,
  }
  // Unlike in `make`, true is written out here as the word 'true'.
  for (const [key, value] of Object.entries(attributes)) svg.setAttribute(key, String(value))
  // The line stays equally thick at every size.
  svg.style.strokeWidth = `calc(var(--icon-stroke) * 16 / ${size})`
  // Inline sizes win over ordinary rules of a style sheet, which the width and height attributes
  // would not.
  svg.style.width = svg.style.height = `${size}px`
  return svg
}
