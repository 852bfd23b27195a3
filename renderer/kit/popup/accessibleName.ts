/** What an element is, and what it is called, for a screen reader. */

const ROLES: readonly [selector: string, role: string][] = [
  ['button', 'button'],
  ['a[href]', 'link'],
  ['input[type=checkbox][switch]', 'switch'],
  ['input[type=checkbox]', 'checkbox'],
  ['input[type=radio]', 'radio'],
  ['input[type=range]', 'slider'],
  ['dialog', 'dialog'],
  ['h1, h2, h3, h4, h5, h6', 'heading'],
]

/** Roles that are called by what is in them. */
const NAMED_BY_CONTENT: ReadonlySet<string> = new Set(
  (
    'button cell checkbox columnheader gridcell heading link menuitem menuitemcheckbox menuitemradio option radio row ' +
    'rowheader switch tab treeitem'
  ).split(' '),
)

/**
 * A declared role wins over the tag, and of several only the first counts: "tab button" gives tab.
 * Otherwise the first matching row of ROLES decides, which is why the switch stands before the
 * plain checkbox. An element without a match gives an empty string.
 */
export function implicitRole(el: Element): string {
  const declared = el.getAttribute('role')?.trim().split(/\s+/)[0]
  return declared || (ROLES.find(([selector]) => el.matches(selector))?.[1] ?? '')
}

const collapse = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

/**
 * Tries the sources in order and returns the first that still has text after its white space is
 * collapsed, so an aria-label of mere spaces doesn't count. They are functions so that later ones,
 * which may walk the subtree and read styles, run only when needed.
 */
export function accessibleName(el: Element): string {
  const sources = [
    () => labelledByText(el),
    () => el.getAttribute('aria-label'),
    () => [...((el as HTMLInputElement).labels ?? [])].map((label) => textOf(label)).join(' '),
    () => imageText(el),
    () => (NAMED_BY_CONTENT.has(implicitRole(el)) ? textOf(el) : ''),
    () => el.getAttribute('title'),
  ]
  for (const source of sources) {
    const name = collapse(source())
    if (name) return name
  }
  return ''
}

function labelledByText(el: Element): string {
  // Ids are looked up in the element's own tree, so labels inside a shadow root are found. The
  // root of a detached subtree may be a plain element without getElementById, hence the optional
  // call.
  const root = el.getRootNode() as Document | ShadowRoot
  const ids = el.getAttribute('aria-labelledby')?.split(/\s+/).filter(Boolean) ?? []
  return ids
    .map((id) => root.getElementById?.(id))
    .filter((label) => !!label)
    .map((label) => label.getAttribute('aria-label') ?? textOf(label, false))
    .join(' ')
}

function imageText(el: Element): string {
  if (el.localName === 'img') return el.getAttribute('alt') ?? ''
  return el.localName === 'svg' ? (el.querySelector(':scope > title')?.textContent ?? '') : ''
}

/**
 * Looks at this element only, not at a display: none further up; textOf covers that by not
 * descending into hidden children.
 */
function isHidden(el: Element): boolean {
  if (el.hasAttribute('hidden') || el.getAttribute('aria-hidden') === 'true') return true
  const { display, visibility } = getComputedStyle(el)
  return display === 'none' || visibility === 'hidden'
}

/** A label may itself be hidden: then all of it counts. `followLabels` is off inside a label, which ends circles. */
function textOf(el: Element, followLabels = true): string {
  const countsHidden = isHidden(el)
  let text = ''
  for (const node of el.childNodes) {
    if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue
    else if (node instanceof Element && (countsHidden || !isHidden(node))) text += childText(node, followLabels)
  }
  return text
}

function childText(el: Element, followLabels: boolean): string {
  // A field inside a label adds nothing to the label's text.
  if (el.matches('input, select, textarea')) return ''
  const label = (followLabels && labelledByText(el)) || el.getAttribute('aria-label')?.trim() || imageText(el)
  // The spaces keep a label apart from its neighbours: "Save" followed by an image called "file"
  // becomes "Save file", and collapse removes what is too much.
  if (label) return ` ${label} `
  if (el.localName === 'svg') return ''
  const own = textOf(el, followLabels)
  // Plain text gets no spaces, so a word that is partly bold stays one word.
  if (own) return own
  const title = el.getAttribute('title')
  return title ? ` ${title} ` : ''
}
