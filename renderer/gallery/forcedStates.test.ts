/*
 * Checks how selectors about hover, press and focus are rewritten to ask for `data-forced`, first
 * as plain strings through `forcedSelector`, then as rules in a live style sheet through
 * `installForcedStateRules`.
 */
import { expect, test } from 'vitest'
import { forcedSelector, installForcedStateRules } from './forcedStates.ts'

test.each([
  ['.row:hover .label', '.row:is([data-forced="hover"], :has([data-forced="hover"])) .label'],
  ['[a]:active', '[a]:is([data-forced="pressed"], :has([data-forced="pressed"]))'],
  ['a:focus-visible, b:focus-visible', 'a[data-forced="focus"], b[data-forced="focus"]'],
  ['a:not(:focus-visible)', 'a:not([data-forced="focus"])'],
  ['a:not(b):focus-within', 'a:not(b):has([data-forced="focus"])'],
])('%s is forced by %s', (selector, forced) => expect(forcedSelector(selector)).toBe(forced))

// The text comes back unchanged. In the first five, nothing, a space, `*` or `(` stands before the
// pseudo-class, where a word character, `]`, `)` or `-` is asked for; in the last, the hyphen
// after `:active` belongs to a longer name.
test.each([':hover', 'a :hover', '*:active', 'a:is(:hover)', ':focus-visible', 'html:active-view-transition'])(
  '%s has no twin',
  (selector) => expect(forcedSelector(selector)).toBe(selector),
)

test('a twin stands right behind its rule and inside its group, once, also beside one that is refused', () => {
  const style = document.head.appendChild(document.createElement('style'))
  style.textContent = `@layer a { @media screen {
    a:focus-visible { color: red } b { color: blue } i:has(b:focus-within) { top: 0 }
  } }`
  installForcedStateRules()
  installForcedStateRules()
  const layer = style.sheet!.cssRules[0] as CSSGroupingRule
  const rules = [...(layer.cssRules[0] as CSSGroupingRule).cssRules]
  expect(rules.map(({ cssText }) => cssText)).toEqual([
    'a:focus-visible { color: red; }',
    'a[data-forced="focus"] { color: red; }',
    'b { color: blue; }',
    'i:has(b:focus-within) { top: 0px; }',
  ])
})
