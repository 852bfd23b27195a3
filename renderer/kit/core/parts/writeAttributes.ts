/**
 * Writes attributes onto an element that others write to as well: the page, and other parts of the kit. Each owner changes
 * and removes only what it wrote itself.
 */
import type { Attributes } from '#renderer/kit/core/types.ts'
import { isPageOverridable } from './attributes.ts'

/** By owner: attribute, or "style:" and property, to the value written. */
const written = new WeakMap<Element, Map<string, Map<string, string>>>()

const stylePrefix = 'style:'

/**
 * Text with no ids in it, or with a leading space, is not all kit ids, since the split then yields
 * an empty piece.
 */
export const allKitIds = (text: unknown) =>
  typeof text === 'string' && text.split(/\s+/).every((id) => id.startsWith('ui-sdk-'))

/**
 * Flattens the style text so that each property has its own owner. "color: red; top: 0" becomes
 * "style:color" with "red" and "style:top" with "0".
 */
function asMap(attrs: Attributes): Map<string, string> {
  const map = new Map<string, string>()
  for (const [name, value] of Object.entries(attrs)) {
    if (value === null || value === undefined) continue
    if (name !== 'style') map.set(name, value)
    else {
      for (const declaration of value.split(';')) {
        const colon = declaration.indexOf(':')
        if (colon > 0) map.set(stylePrefix + declaration.slice(0, colon).trim(), declaration.slice(colon + 1).trim())
      }
    }
  }
  return map
}

export function writeAttributes(el: HTMLElement, attrs: Attributes, owner: string): void {
  let owners = written.get(el)
  if (!owners) written.set(el, (owners = new Map()))
  const before = owners.get(owner) ?? new Map<string, string>()
  const now = asMap(attrs)
  // The records include this owner's earlier one, so a value that it wrote last time is not taken
  // for the page's.
  const wroteAny = (name: string, value: string) => [...owners.values()].some((map) => map.get(name) === value)

  const isPageValue = (name: string) => {
    const value = el.getAttribute(name)
    if (value === null || value === now.get(name) || wroteAny(name, value)) return false
    return name !== 'aria-labelledby' || !allKitIds(value)
  }
  // An id that the kit made but no owner has recorded may be replaced; one that another owner
  // recorded stays.
  const isForeignId = () => {
    const id = el.getAttribute('id')
    if (id === null || id === before.get('id')) return false
    return !id.startsWith('ui-sdk-') || wroteAny('id', id)
  }

  const leftAlone = new Set<string>()
  for (const name of new Set([...before.keys(), ...now.keys()])) {
    if (name === 'id' ? isForeignId() : isPageOverridable(name) && isPageValue(name)) leftAlone.add(name)
  }
  // A page value must not enter the record, or a later call would remove it as if this owner had
  // written it. The id stays recorded though it is not written.
  for (const name of leftAlone) if (name !== 'id') now.delete(name)

  for (const name of before.keys()) {
    if (now.has(name) || leftAlone.has(name)) continue
    if (name.startsWith(stylePrefix)) el.style.removeProperty(name.slice(stylePrefix.length))
    else el.removeAttribute(name)
  }
  for (const [name, value] of now) {
    if (leftAlone.has(name)) continue
    if (name.startsWith(stylePrefix)) writeStyle(el, name.slice(stylePrefix.length), value)
    else writeAttribute(el, name, value)
  }
  // The record is what the next call compares with, so a call with no attributes removes what this
  // owner wrote and ends its claim.
  if (now.size) owners.set(owner, now)
  else owners.delete(owner)
}

function writeStyle({ style }: HTMLElement, property: string, value: string) {
  if (style.getPropertyValue(property) !== value) style.setProperty(property, value)
}

function writeAttribute(el: HTMLElement, name: string, value: string) {
  if (el.getAttribute(name) !== value) el.setAttribute(name, value)
  // What a person has typed lies over the attribute.
  const holdsText = el instanceof HTMLTextAreaElement || (el instanceof HTMLInputElement && el.type !== 'file')
  // File inputs are left out because browsers throw when a script gives them a value. The
  // comparison keeps the caret where it is when the text already matches.
  if (name === 'value' && holdsText && el.value !== value) el.value = value
}
