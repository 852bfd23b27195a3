/** Joins what the kit and the page say about one element. */
import {
  cloneElement,
  createElement,
  type CSSProperties,
  type ElementType,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  type RefCallback,
  type SyntheticEvent,
} from 'react'
import type { Attributes, Loose } from '#renderer/kit/core/types.ts'

export type ElementProps = Record<string, Loose>

/** Draws a part in another way: with a function, or with an element that gets the part's attributes. */
export type RenderProp = ReactElement | ((props: ElementProps, state: Loose) => ReactNode)

/**
 * `checked` becomes the default one because React would otherwise control the input and undo what
 * a person clicks.
 */
const ATTRIBUTE_PROP_NAMES: Record<string, string> = {
  class: 'className',
  for: 'htmlFor',
  checked: 'defaultChecked',
  tabindex: 'tabIndex',
  readonly: 'readOnly',
  inputmode: 'inputMode',
  enterkeyhint: 'enterKeyHint',
  autocomplete: 'autoComplete',
  autocapitalize: 'autoCapitalize',
  autocorrect: 'autoCorrect',
  spellcheck: 'spellCheck',
  contenteditable: 'contentEditable',
  maxlength: 'maxLength',
  minlength: 'minLength',
}

/**
 * For these the presence of the attribute counts, not its text. The names are those of HTML, so
 * they are looked up before renaming.
 */
const BOOLEAN_ATTRIBUTES: ReadonlySet<string> = new Set([
  'hidden',
  'disabled',
  'readonly',
  'required',
  'inert',
  'checked',
  'multiple',
])

/**
 * Names that are not in the table, such as those with `data-` or `aria-`, are the same in React.
 */
export const attributePropName = (name: string) => ATTRIBUTE_PROP_NAMES[name] ?? name

export function attrsToProps(attrs: Attributes): ElementProps {
  const props: ElementProps = {}
  for (const name in attrs) {
    const value = attrs[name]
    if (value === null || value === undefined) continue
    // A listed attribute becomes true whatever its text says, even "false".
    props[attributePropName(name)] = BOOLEAN_ATTRIBUTES.has(name) || (name === 'style' ? parseStyleText(value) : value)
  }
  return props
}

/**
 * Parsed styles by their text. Equal texts share one object, so nobody may change what
 * `parseStyleText` returns.
 */
const styles = new Map<string, CSSProperties>()

/** "color: red; --x: 1" as React wants it. */
export function parseStyleText(text: string): CSSProperties {
  const known = styles.get(text)
  if (known) return known
  const style: Record<string, string> = {}
  for (const declaration of text.split(';')) {
    const colon = declaration.indexOf(':')
    if (colon < 1) continue
    const name = declaration.slice(0, colon).trim()
    // "margin-top" becomes "marginTop" and "-webkit-mask" becomes "WebkitMask". Custom properties
    // keep their name, as React expects.
    const property = name.startsWith('--') ? name : name.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
    style[property] = declaration.slice(colon + 1).trim()
  }
  // Texts that change all the time, such as positions, would let the map grow without end.
  // Clearing it costs only parsing again.
  if (styles.size >= 500) styles.clear()
  styles.set(text, style)
  return style
}

const isHandler = (name: string) => /^on[A-Z]/.test(name)

/**
 * Handles React's events and native ones. A handler called without an event prevents nothing.
 */
const isPrevented = (event: SyntheticEvent | Event | undefined) =>
  event && ('isDefaultPrevented' in event ? event.isDefaultPrevented() : event.defaultPrevented)

/** Later records win, but classes, styles and refs add up, and handlers run from last to first until one prevents. */
export function mergeProps(...records: (ElementProps | undefined)[]): ElementProps {
  const merged: ElementProps = {}
  for (const record of records) {
    for (const name in record) {
      const value = record[name]
      // An empty value in a later record does not erase an earlier one.
      if (value === undefined || value === null) continue
      const before = merged[name]
      merged[name] = before === undefined ? value : mergeProp(name, before, value)
    }
  }
  return merged
}

/**
 * With the kit's props first and the page's last, the page's click handler runs first and can keep
 * the kit's from running by preventing the default.
 */
function mergeProp(name: string, before: Loose, value: Loose): Loose {
  if (name === 'className') return mergeClasses(before, value)
  if (name === 'style') return mergeStyles(before, value)
  if (name === 'ref') return mergeRefs(before, value)
  if (!isHandler(name) || typeof before !== 'function' || typeof value !== 'function') return value
  return (event: SyntheticEvent, ...more: unknown[]) => {
    const result = value(event, ...more)
    if (!isPrevented(event)) before(event, ...more)
    // The caller gets the result of the later handler; that of the earlier one is lost.
    return result
  }
}

type OfState<Value> = Value | ((state: Loose) => Value)

const resolve = <Value>(value: OfState<Value>, state: Loose): Value =>
  typeof value === 'function' ? (value as (state: Loose) => Value)(state) : value

function mergeClasses(a: OfState<string>, b: OfState<string>): OfState<string> {
  const join = (...classes: (string | undefined)[]) => classes.filter(Boolean).join(' ')
  // If either side depends on the state, so does the result, and `renderElement` resolves it
  // later.
  return typeof a === 'string' && typeof b === 'string'
    ? join(a, b)
    : (state: Loose) => join(resolve(a, state), resolve(b, state))
}

/**
 * The later style wins property by property. A function that returns undefined adds nothing.
 */
export function mergeStyles(a: OfState<CSSProperties>, b: OfState<CSSProperties>): OfState<CSSProperties> {
  return typeof a === 'function' || typeof b === 'function'
    ? (state: Loose) => ({ ...resolve(a, state), ...resolve(b, state) })
    : { ...a, ...b }
}

type AnyRef = Ref<Loose>
/**
 * Weak on both levels, so that remembering a pair does not keep its refs alive. The order of the
 * pair matters: a with b and b with a are two callbacks.
 */
const mergedRefs = new WeakMap<object, WeakMap<object, RefCallback<unknown>>>()

/** The same two refs give the same callback: a new one would make React take the element away and bring it back. */
export function mergeRefs(a: AnyRef | undefined, b: AnyRef | undefined): AnyRef | undefined {
  // The same ref on both sides is assigned once, not twice.
  if (!a || !b || a === b) return a || b || undefined
  let withA = mergedRefs.get(a)
  if (!withA) mergedRefs.set(a, (withA = new WeakMap()))
  let merged = withA.get(b)
  if (!merged) {
    merged = (el) => {
      const cleanups = [assignRef(a, el), assignRef(b, el)]
      // React calls a returned cleanup instead of calling the ref with null, so both refs must be
      // released here.
      return () => {
        for (const cleanup of cleanups) cleanup()
      }
    }
    withA.set(b, merged)
  }
  return merged
}

/**
 * Gives each kind of ref one way to end: an object is set back to null, a function ends by its own
 * cleanup or, if it returned none, by a call with null.
 */
function assignRef(ref: NonNullable<AnyRef>, el: unknown): () => void {
  if (typeof ref !== 'function') {
    ref.current = el
    return () => {
      ref.current = null
    }
  }
  const cleanup = ref(el)
  return typeof cleanup === 'function' ? cleanup : () => void ref(null)
}

export function renderElement(
  tag: ElementType,
  props: ElementProps,
  render: RenderProp | undefined,
  state: Loose,
): ReactNode {
  const { className, style, children } = props
  // Functions of the state must be resolved before the props reach an element, as React cannot use
  // them there.
  const asksState = [className, style, children].some((value) => typeof value === 'function')
  const own = asksState
    ? {
        ...props,
        className: resolve(className, state),
        style: resolve(style, state),
        children: resolve(children, state),
      }
    : props
  if (typeof render === 'function') return render(own, state)
  if (!isValidElement<ElementProps>(render)) return createElement(tag, own)
  // The props of the given element come last, so they win over the part's, and its handlers run
  // first.
  return cloneElement(render, mergeProps(own, render.props))
}
