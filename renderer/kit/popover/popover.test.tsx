import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { expect, it } from 'vitest'
import { PopoverContent, PopoverRoot, PopoverTitle, PopoverTrigger } from './popoverParts.tsx'

it('opens', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  flushSync(() =>
    root.render(
      <PopoverRoot>
        <PopoverTrigger>Open</PopoverTrigger>
        <PopoverContent>
          <PopoverTitle>Title</PopoverTitle>
          <button type="button">In</button>
        </PopoverContent>
      </PopoverRoot>,
    ),
  )
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.element(page.getByRole('dialog', { name: 'Title' })).toBeVisible()
  console.log(document.body.innerHTML)
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})
