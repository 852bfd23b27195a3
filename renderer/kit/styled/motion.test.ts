/*
 * Compares the design tokens in TypeScript with the custom properties that the imported style
 * sheet gives the document, so that neither can change alone. The other tests set data-motion on
 * the root element and look at the motion helpers and computed durations. The root's dataset is
 * shared by the tests, so it is cleared after each one.
 */
import '#core/look/index.css'
import { afterEach, expect, it } from 'vitest'
import { DesignTokens } from './designTokens.ts'
import { cubicBezier, prefersReducedMotion, staggerDelay } from './motion.ts'

const { dataset } = document.documentElement
afterEach(() => {
  delete dataset['motion']
  delete dataset['theme']
})

const property = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim()
const dashed = (key: string) => key.replaceAll('_', '-')
/**
 * Takes the unit out of the key before dashing it: "duration_fast_ms" would become
 * "duration-fast".
 */
const without = (key: string, unit: string) => dashed(key.replace(unit, ''))

it('has the values that the style sheets have', () => {
  const { spacing, radius, size, z, breakpoints, motion, easing, type_roles: roles, colors } = DesignTokens
  const wanted: Record<string, string> = {}
  const add = (group: object, name: (key: string) => string, unit = 'px') => {
    for (const [key, value] of Object.entries(group)) wanted[name(key)] = `${value}${unit}`
  }
  add(spacing, (key) => `--spacing-${key}`)
  add(radius, (key) => `--radius-${key}`)
  add(size, (key) => `--size-${without(key, '_px')}`)
  add(breakpoints, (key) => `--breakpoint-${without(key, '_px')}`)
  add(z, (key) => `--z-${key}`, '')
  // Other entries of motion are left out, since they would wrongly be given the unit ms.
  const durations = Object.entries(motion).filter(([key]) => key.startsWith('duration_'))
  add(Object.fromEntries(durations), (key) => `--motion-${without(key, '_ms')}`, 'ms')
  for (const [key, points] of Object.entries(easing)) wanted[`--motion-ease-${key}`] = cubicBezier(points)
  for (const [role, { size: px, line, weight }] of Object.entries(roles)) {
    wanted[`--type-${role}-size`] = `${px}px`
    wanted[`--type-${role}-line`] = `${line}px`
    wanted[`--type-${role}-weight`] = String(weight)
  }
  // Reads every property before comparing, so one failure lists all the values that differ.
  expect(Object.fromEntries(Object.keys(wanted).map((name) => [name, property(name)]))).toEqual(wanted)

  // Tokens whose CSS name is not just their key with dashes. Mind that "surface" occurs on both
  // sides: the token background is --surface, while the token surface is --panel.
  const cssNames: Record<string, string> = {
    background: 'surface',
    foreground: 'text',
    surface: 'panel',
    muted_foreground: 'muted',
    border: 'line',
    primary: 'button',
    primary_foreground: 'button-text',
  }
  for (const theme of ['dark', 'light'] as const) {
    dataset['theme'] = theme
    // The first character is cut off because the tokens hold their colours without the leading
    // hash.
    const found = Object.keys(colors[theme]).map((key) => [key, property(`--${cssNames[key] ?? dashed(key)}`).slice(1)])
    expect(Object.fromEntries(found)).toEqual(colors[theme])
  }
})

it('holds still when the person says so, whatever the system says', () => {
  expect(prefersReducedMotion()).toBe(false)
  dataset['motion'] = 'still'
  expect(prefersReducedMotion()).toBe(true)
})

it.each(['reduced', 'still'])('stills what is drawn before and after an element too, with motion %s', (motion) => {
  dataset['motion'] = motion
  // Pseudo-elements are asked for separately, as a rule that matches all elements does not reach
  // them.
  const times = [null, '::before', '::after'].map((part) => getComputedStyle(document.body, part).animationDuration)
  // The durations are in seconds, so this is a hundredth of a millisecond: too short to see, but
  // not zero.
  expect(times.map(Number.parseFloat)).toEqual([0.00001, 0.00001, 0.00001])
})

it('lets the first few of a list come one after the other', () => {
  // Each place adds 30 ms, fractions are dropped and the fifth is the limit: 2.7 counts as 2 and
  // gives 60, while 40 counts as 5 and gives 150. A negative index waits for nothing.
  expect([-3, 2.7, 5, 40].map((index) => staggerDelay(index))).toEqual([0, 60, 150, 150])
  expect(staggerDelay(4, 1)).toBe(0)
})
