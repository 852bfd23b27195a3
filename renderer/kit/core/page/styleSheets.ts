/**
 * Style sheets of the kit itself, placed once in a document: what a component can't work without, whatever the pages'
 * own styles say. All rules sit in the cascade layer `ui-sdk` and weigh nothing, so that any rule of a page wins.
 */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { HAS_DOM } from './dom.ts'

interface PlacedSheet {
  sheet: CSSStyleSheet
  css: string
}

const registryKey = Symbol.for('ui-sdk.styles@1')
const shared = globalThis as { [registryKey]?: WeakMap<Document, Map<string, PlacedSheet>> }
const writtenCss = new WeakMap<Element, string>()
const nonces = new WeakMap<Document, string | null>()

/** The nonce that the page's policy asks of styles: null when it asks none, empty when it can't be read. */
export function styleNonceOf(doc: Document): string | null {
  const known = nonces.get(doc)
  if (known !== undefined) return known
  const nonce = findNonce(doc)
  nonces.set(doc, nonce)
  return nonce
}

function findNonce(doc: Document): string | null {
  for (let at: Document | null | undefined = doc; at; at = outerDocument(at)) {
    const meta = at.head?.querySelector<HTMLMetaElement>('meta[property="csp-nonce"]')
    if (meta) return meta.nonce || meta.getAttribute('nonce') || ''
  }
  return null
}

function outerDocument(doc: Document) {
  try {
    return doc.defaultView?.frameElement?.ownerDocument
  } catch {
    return null
  }
}

export function injectStyleSheet(doc: Document, id: string, css: string): void {
  if (!doc.head) return
  const nonce = styleNonceOf(doc)
  if (nonce === '' && 'adoptedStyleSheets' in doc) adoptSheet(doc, id, css)
  else writeStyleElement(doc, id, css, nonce)
}

function adoptSheet(doc: Document, id: string, css: string) {
  const registry = (shared[registryKey] ??= new WeakMap())
  let sheets = registry.get(doc)
  if (!sheets) registry.set(doc, (sheets = new Map()))
  let placed = sheets.get(id)
  if (!placed) {
    const Sheet = (doc.defaultView ?? window).CSSStyleSheet
    sheets.set(id, (placed = { sheet: new Sheet(), css: '' }))
  }
  if (placed.css !== css) {
    placed.sheet.replaceSync(css)
    placed.css = css
  }
  if (!doc.adoptedStyleSheets.includes(placed.sheet)) doc.adoptedStyleSheets.push(placed.sheet)
}

function writeStyleElement(doc: Document, id: string, css: string, nonce: string | null) {
  let style = doc.getElementById(id)
  if (style) {
    if (writtenCss.get(style) !== css && style.textContent !== css) style.textContent = css
  } else {
    style = doc.createElement('style')
    style.id = id
    if (nonce) style.setAttribute('nonce', nonce)
    style.textContent = css
    const last = [...doc.head.querySelectorAll(':scope > style[id^="ui-sdk-"]')].at(-1)
    if (last) last.after(style)
    else doc.head.prepend(style)
  }
  writtenCss.set(style, css)
}

/** Keeps hidden parts off the screen, even where a page gives them a `display`. */
export function injectHiddenStyle(doc: Document): void {
  injectStyleSheet(
    doc,
    'ui-sdk-hidden',
    '@layer ui-sdk { :where([data-slot][hidden]:not([hidden="until-found" i])) { display: none !important } }',
  )
}

const registeredProperties = new Set<string>()

/** Keeps custom properties to their element: without it each change restyles everything beneath. */
export function registerCssProperties(names: readonly string[]): void {
  if (!HAS_DOM || !('registerProperty' in CSS)) return
  for (const name of names) {
    if (registeredProperties.has(name)) continue
    registeredProperties.add(name)
    try {
      CSS.registerProperty({ name, syntax: '*', inherits: false })
    } catch {
      // Somebody else has registered it.
    }
  }
}

/** The undo puts back what was there, unless somebody has written the property in the meantime. */
export function setStyleTemporarily(el: HTMLElement, property: string, value: string, priority = ''): Cleanup {
  const { style } = el
  const before = style.getPropertyValue(property)
  const priorityBefore = style.getPropertyPriority(property)
  style.setProperty(property, value, priority)
  const written = style.getPropertyValue(property)
  return () => {
    if (style.getPropertyValue(property) !== written) return
    if (before) style.setProperty(property, before, priorityBefore)
    else style.removeProperty(property)
  }
}
