/*
 * Checks the rows that show Engine settings at two levels: first the plain decisions about who set
 * a value and what it can be set back to, then the switches and selects as they stand in a
 * browser. The browser tests hand showRows the elements and the rows the Engine should report.
 * They get back an engine object whose refuses flag can be flipped between clicks and whose
 * written list shows what was sent.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { FullAccessDialog } from '#renderer/composer/permissions/FullAccessDialog.tsx'
import { shownRows, showRows } from '#renderer/settings/testing/settings.tsx'
import { SchemaSelectRow, SchemaToggleRow } from './SchemaRows.tsx'
import { defaultToWrite, settingOrigin } from './schema.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })

// Each case gives the fields that differ, then the origin, then the value to write for a reset.
// The two cases with '0.50' differ only in kind: as a float it equals '0.5' and there is nothing
// to set back, as a string it is another text and '0.5' is offered.
test.each([
  [{ editable: false, persisted: true, value: '1' }, 'elsewhere', null],
  [{ persisted: true, value: '1' }, 'saved', '0.5'],
  [{ persisted: false, value: '0.5' }, 'default', null],
  [{ value: '1' }, 'unknown', '0.5'],
  [{ persisted: true, value: '0.50', kind: 'float' }, 'saved', null],
  [{ persisted: true, value: '0.50' }, 'saved', '0.5'],
  [{ persisted: true, value: '1', default: null }, 'saved', null],
])('%j was set by "%s", and can be set back to %s', (row, origin, value) => {
  // The case is spread last, so it wins over these fields. Value and persisted are left out here
  // on purpose of the cases: with { value: '1' } alone, persisted stays undefined, which gives
  // 'unknown' as origin, yet a text value counts as persisted and so can be set back to '0.5'.
  const full = {
    key: 'k',
    tab: '',
    row: 'setting',
    kind: 'string',
    default: '0.5',
    editable: true,
    visible: true,
    ...row,
  }
  expect([settingOrigin(full), defaultToWrite(full)]).toEqual([origin, value])
})

test('a switch shows what the Engine says, also when a change was refused', async () => {
  const engine = showRows(<SchemaToggleRow id="auto_compact" />, [{ key: 'auto_compact', default: 'true' }])
  const control = page.getByRole('switch', { name: 'Make room automatically' })
  await expect.element(control).toBeChecked()
  // The click asks for off. Since the Engine refuses, the switch has to be on again afterwards,
  // next to the reason.
  engine.refuses = true
  await control.click()
  await expect.element(page.getByText('Read only.')).toBeVisible()
  await expect.element(control).toBeChecked()
  engine.refuses = false
  await control.click()
  await expect.element(control).not.toBeChecked()
  await button('Reset to On').click()
  await expect.element(control).toBeChecked()
  await expect.element(control).toHaveFocus()
})

test('what somebody else has set can be read and not changed; what the Engine hides or lacks has no row', async () => {
  showRows(
    <>
      <SchemaToggleRow id="auto_compact" />
      <SchemaToggleRow id="allow_shell" />
      <SchemaSelectRow id="default_mode" options={[{ value: 'plan', label: 'Plan' }]} />
    </>,
    [
      { key: 'auto_compact', default: 'true', editable: false },
      { key: 'allow_shell', default: 'true', visible: false },
    ],
  )
  await expect.element(page.getByText('Set outside this page')).toBeVisible()
  await expect.element(page.getByRole('switch')).toBeDisabled()
  // The first row stays because it is visible, though not editable. The second is hidden by
  // visible: false, and default_mode isn't in the list at all.
  expect(shownRows()).toEqual(['auto_compact'])
})

test('the usual mode is forgotten, not written', async () => {
  const options = [
    { value: 'agent', label: 'Work' },
    { value: 'plan', label: 'Plan' },
  ]
  const engine = showRows(<SchemaSelectRow id="default_mode" options={options} />, [
    { key: 'default_mode', default: 'agent', can_reset: true, scope: 'engine_settings' },
  ])
  const mode = page.getByRole('combobox', { name: 'Start new sessions in' })
  await mode.click()
  await page.getByRole('option', { name: 'Plan' }).click()
  await button('Reset').click()
  await expect.element(mode).toHaveTextContent('Work')
  await expect.poll(() => document.activeElement?.closest('[data-setting]')).not.toBeNull()
  // The second entry, with ≠, is the reset: the row has the key, can_reset and scope that
  // isForgotten asks for, so no 'default_mode=agent' is written.
  expect(engine.written).toEqual(['default_mode=plan', 'default_mode≠plan'])
})

test('full access is asked about first, however it is chosen', async () => {
  const options = [
    { value: 'ask', label: 'Ask first' },
    { value: 'full_access', label: 'Full access', detail: 'Never asks.' },
  ]
  // The Engine's spelling has a hyphen and the options have an underscore. Normalize turns
  // 'full-access' into 'full_access' for the select, and toWire turns it back before it is
  // written.
  const engine = showRows(
    <SchemaSelectRow
      id="permission_posture"
      options={options}
      showDetail
      normalize={(text) => (text ?? '').replace('-', '_')}
      toWire={(value) => value.replace('_', '-')}
      confirm={{ value: 'full_access', Dialog: FullAccessDialog }}
    />,
    [{ key: 'permission_posture', default: 'full-access', value: 'ask', persisted: true }],
  )
  await button('Reset to Full access').click()
  await expect.element(page.getByRole('dialog').getByRole('button', { name: 'Cancel' })).toHaveFocus()
  // Enter presses Cancel, which has the focus, so the reset must leave nothing written.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(engine.written).toEqual([])

  await page.getByRole('combobox').click()
  await page.getByRole('option', { name: /^Full access/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Turn on' }).click()
  await expect.poll(() => document.querySelector('[data-setting-detail]')?.textContent).toBe('Never asks.')
  expect(engine.written).toEqual(['permission_posture=full-access'])
})
