/**
 * Only one element can be under the pointer or have the focus. To show many so at once, every rule about such a state gets
 * a twin that asks for the attribute `data-forced` instead.
 */
export type ForcedState = 'hover' | 'pressed' | 'focus'

const itOrWithin = (state: ForcedState) => `:is([data-forced="${state}"], :has([data-forced="${state}"]))`

/** A pseudo-class that stands alone is left as it is: its twin would fit everything around a forced control. */
const replacements: [RegExp, string][] = [
  [/(?<=[\w\])-]):hover(?![\w-])/g, itOrWithin('hover')],
  [/(?<=[\w\])-]):active(?![\w-])/g, itOrWithin('pressed')],
  [/(?<=[\w\])(-]):focus-visible(?![\w-])/g, '[data-forced="focus"]'],
  [/(?<=[\w\])-]):focus-within(?![\w-])/g, ':has([data-forced="focus"])'],
]

export const forcedSelector = (selector: string): string =>
  replacements.reduce((text, [pseudoClass, forced]) => text.replace(pseudoClass, forced), selector)

/** Backwards, so that a twin never shifts a rule that is still to come. Right behind its rule, it wins the same ties. */
function addTwins(parent: CSSStyleSheet | CSSGroupingRule) {
  const rules = parent.cssRules
  for (let at = rules.length - 1; at >= 0; at--) {
    const rule = rules[at]
    if (rule instanceof CSSGroupingRule) addTwins(rule)
    if (!(rule instanceof CSSStyleRule)) continue
    const selector = forcedSelector(rule.selectorText)
    if (selector === rule.selectorText) continue
    try {
      parent.insertRule(`${selector} { ${rule.style.cssText} }`, at + 1)
    } catch {
      // Such as `:has` within `:has`. That look is then missing.
    }
  }
}

let isInstalled = false

/** Once for a page. Style sheets that come later get no twins. */
export function installForcedStateRules(): void {
  if (isInstalled) return
  isInstalled = true
  for (const sheet of document.styleSheets) {
    try {
      addTwins(sheet)
    } catch {
      // A sheet from elsewhere can't be read.
    }
  }
}

const control = [
  '[role="switch"]',
  '[role="combobox"]',
  'input:not([type="hidden"]):not([aria-hidden="true"])',
  'textarea',
  'button',
  '[tabindex]:not([tabindex="-1"])',
].join(', ')

export function markForcedControl(wrapper: Element, state: ForcedState): void {
  wrapper.querySelector(control)?.setAttribute('data-forced', state)
}
