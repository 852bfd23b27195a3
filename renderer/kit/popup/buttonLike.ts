/** Lets any element be a button: its role, its attributes and its keys. A native one brings them along. */
import { runWithSource } from '#renderer/kit/core/state/source.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'

/** `unknown`: not on the page yet. */
export type ElementKind = 'button' | 'link' | 'other' | 'unknown'

export function elementKind(el: Element | null | undefined): ElementKind {
  if (!el) return 'unknown'
  if (el.localName === 'button') return 'button'
  return el.matches('a[href]') ? 'link' : 'other'
}

/** The role of a slot that may be rendered as any element. */
export const buttonRoleSpec = <Given extends unknown[]>(kindOf: (...given: Given) => ElementKind) => ({
  role: (...given: Given) => (kindOf(...given) === 'other' ? 'button' : undefined),
  roles: ['button'],
})

interface ButtonLikeProps {
  disabled?: boolean
  /** Keeps its place in the tab order while disabled, so that a tooltip can say why. */
  focusable?: boolean
  type?: string
  tabindex?: string
}

export function buttonLikeAttrs(
  kind: ElementKind,
  { disabled, focusable, type, tabindex }: ButtonLikeProps,
): Attributes {
  const native = kind === 'button' || kind === 'unknown'
  const inert = disabled && !focusable
  return {
    type: native ? type : null,
    disabled: native && inert ? '' : null,
    'aria-disabled': disabled && (kind === 'unknown' || !(kind === 'button' && inert)) ? 'true' : null,
    tabindex: tabindex ?? (inert && !native ? '-1' : kind === 'other' ? '0' : null),
  }
}

const isOwnKey = (event: KeyboardEvent, el: HTMLElement) => event.target === el && elementKind(el) === 'other'

export function buttonLikeKeydown(event: KeyboardEvent, el: HTMLElement): void {
  if (!isOwnKey(event, el) || (event.key !== 'Enter' && event.key !== ' ')) return
  event.preventDefault()
  if (event.key === 'Enter' && !event.repeat) clickFromKeyboard(event, el)
}

export function buttonLikeKeyup(event: KeyboardEvent, el: HTMLElement): void {
  if (isOwnKey(event, el) && event.key === ' ') clickFromKeyboard(event, el)
}

/** What the click changes is then the keyboard's doing. */
export function clickFromKeyboard(event: Event, el: HTMLElement): void {
  if (event.isTrusted) runWithSource('keyboard', () => el.click())
  else el.click()
}

/** Whether the browser opens the link elsewhere, or saves what it leads to. */
export function opensElsewhere(event: Event, el: Element): boolean {
  if (!(event instanceof MouseEvent) || !el.matches('a[href]')) return false
  const modified = event.metaKey || event.ctrlKey || event.shiftKey || event.altKey
  const target = el.getAttribute('target')
  return modified || event.button !== 0 || el.hasAttribute('download') || (!!target && target !== '_self')
}
