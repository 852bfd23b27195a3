/*
 * Draws the sample formulas and a whole reply in a real browser, in both themes, and saves
 * pictures of them. The pictures aren't compared with anything; the only checks are that enough
 * formulas have appeared. Each test first sets the size of the window and the theme, then renders,
 * waits for `math` elements and takes the picture last.
 */
import '#core/look/index.css'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { broken, formulas } from './testing/samples.ts'
import { MathElement } from './MathElement.tsx'

test.each(['light', 'dark'])('pictures %s', async (theme) => {
  await page.viewport(1500, 2600)
  document.documentElement.dataset.theme = theme
  document.documentElement.style.colorScheme = theme
  const { show } = showInWindow(<MarkdownView text="$x$" />)
  // Waits for one formula inside a Markdown view before the grid takes its place.
  await expect.poll(() => document.querySelectorAll('math').length).toBe(1)
  const all = [...formulas, ...broken]
  // Sixty samples go into each picture, and the file is named after the first one's index: 0, 60,
  // 120 and so on.
  for (let from = 0; from < all.length; from += 60) {
    show(
      <div style={{ columns: 3, gap: 20, width: 1480, background: 'Canvas' }} data-testid="grid">
        {all.slice(from, from + 60).map((latex) => (
          <div key={latex} style={{ breakInside: 'avoid', borderBottom: '1px solid #8884', overflow: 'hidden' }}>
            <small style={{ opacity: 0.5, fontSize: 9, wordBreak: 'break-all' }}>{latex.slice(0, 90)}</small>
            <MathElement latex={latex} block />
            <MathElement latex={latex} block={false} />
          </div>
        ))}
      </div>,
    )
    await page.getByTestId('grid').screenshot({ path: `/work/main/.build/formulas/${theme}-${from}.png` })
  }
})
test.each(['light', 'dark'])('in a reply %s', async (theme) => {
  await page.viewport(760, 700)
  document.documentElement.dataset.theme = theme
  document.documentElement.style.colorScheme = theme
  // Not a raw string: `\\` gives one backslash, so a row break in `cases` takes four.
  const reply = `With chunks of $c$ bytes on a line that carries $b$, an upload that broke off after $k$ of $n$ chunks still needs

$$T = \\sum_{i=k}^{n} \\frac{c_i}{b} + r\\sqrt{n-k}$$

seconds, where $r$ is the time one answer takes. Before the change it was the whole sum from 1. The offset itself follows from what the server says:

$$\\mathrm{offset} = \\begin{cases} k\\cdot c & \\text{the token is known}\\\\ 0 & \\text{it is not}\\end{cases}$$

- A list with $\\frac{a}{b}$ and $\\sum_{i=1}^n x_i^2$ in a line, as [a link](https://e.org) has
- next $x^{2}$

$$a+b+c+d+e+f+g+h+i+j+k+l+m+n+o+p+q+r+s+t+u+v+w+x+y+z+a+b+c+d+e+f+g+h+i+j+k+l+m+n+o+p+q+r+s+t+u+v+w+x+y+z$$

| a | b |
|---|---|
| $x_1$ | $$\\int_0^1 x$$ |`
  showInWindow(<div data-testid="grid" style={{ background: 'Canvas', padding: 20 }}><MarkdownView text={reply} size="reading" /></div>)
  // Formulas may appear late, so the picture waits until at least ten are there.
  await expect.poll(() => document.querySelectorAll('math').length).toBeGreaterThan(9)
  await page.getByTestId('grid').screenshot({ path: `/work/main/.build/formulas/reply-${theme}.png` })
})
