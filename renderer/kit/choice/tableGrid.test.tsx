/*
 * Presses real keys in a 20 by 3 grid and checks where the focus lands. Cells show their
 * `row.col`, so the text of the focused element tells its place. `show` has to run in every test,
 * since the cleanup unmounts the root it creates.
 */
import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { userEvent } from 'vitest/browser'
import { afterEach, expect, it } from 'vitest'
import { TableGrid, TableGridCell, TableGridRow } from './TableGrid.tsx'

let root: Root
afterEach(() => {
  root.unmount()
  document.body.replaceChildren()
})

/**
 * Nineteen labels for the rows below the header: `Beta` belongs to row 2 and `Bravo` to row 3, so
 * `b` and `bb` from row 1 lead to these.
 */
const labels = ['Alpha', 'Beta', 'Bravo', ...Array.from({ length: 16 }, (_, n) => `Row ${n}`)]

function show() {
  root = createRoot(document.body.appendChild(document.createElement('div')))
  flushSync(() =>
    root.render(
      <StrictMode>
        <TableGrid rows={20} cols={3} labels={labels}>
          <tbody>
            {Array.from({ length: 20 }, (_, row) => (
              <TableGridRow key={String(row)}>
                {[0, 1, 2].map((col) => (
                  <TableGridCell key={col} row={row} col={col} kind={row ? 'gridcell' : 'columnheader'}>
                    {`${row}.${col}`}
                    {row === 2 && col === 1 && (
                      <div role="menu">
                        <input />
                      </div>
                    )}
                  </TableGridCell>
                ))}
              </TableGridRow>
            ))}
          </tbody>
        </TableGrid>
      </StrictMode>,
    ),
  )
}

/**
 * Joins all the Tab stops, so a second one would show up and fail the comparison.
 */
const stops = () => [...document.querySelectorAll<HTMLElement>('[tabindex="0"]')].map((el) => el.textContent).join(' ')

it.each([
  ['', '0.0'],
  ['{ArrowDown}{ArrowRight}', '1.1'],
  ['{ArrowUp}{ArrowLeft}', '0.0'],
  ['{End}', '0.2'],
  ['{Control>}{End}{/Control}', '19.2'],
  ['{ArrowDown}{ArrowDown}{ArrowDown}{PageDown}', '13.0'],
  ['{PageDown}{PageDown}{PageUp}', '9.0'],
  ['{ArrowDown}b', '2.0'],
  ['{ArrowDown}bb', '3.0'],
  ['{ArrowDown}{Control>}{ArrowDown}{/Control}', '1.0'],
])('%s leads to %s', async (keys, expected) => {
  show()
  await userEvent.keyboard('{Tab}')
  if (keys) await userEvent.keyboard(keys)
  expect(document.activeElement?.textContent).toBe(expected)
  // Polled, because the Tab stop may be drawn only after the focus has moved.
  await expect.poll(stops).toBe(expected)
})

it('leaves a menu inside a cell its keys', async () => {
  show()
  document.querySelector('input')!.focus()
  await userEvent.keyboard('{ArrowDown}')
  expect([document.activeElement?.localName, stops()]).toEqual(['input', '0.0'])
})
