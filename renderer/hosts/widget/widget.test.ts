/*
 * Applies themes to the test page's root element and reads back what has stuck.
 */
import { expect, it } from 'vitest'
import { applyWidgetTheme } from './theme.ts'

it('takes colours, and no rules that come with them', () => {
  const { style, dataset } = document.documentElement
  applyWidgetTheme({ theme: 'light', vars: { '--good': ' red ', '--bad': 'red; display: none', color: 'red' } })
  expect([style.getPropertyValue('--good'), style.getPropertyValue('--bad'), style.color]).toEqual(['red', '', ''])
  // Neither part is valid, so "light" from the first call must still be there.
  applyWidgetTheme({ theme: 'other', vars: ['red'] })
  expect(dataset.theme).toBe('light')
})
