/*
 * Takes pictures of popovers and dialogs in a browser, once for each theme, and leaves the judging
 * to whoever looks at them: it holds no assertions, so a wrong look fails nothing. Each view goes
 * through `shot`, which renders it, waits, takes the picture and empties the page again. The views
 * share one React root and one window, so each `shot` has to be awaited before the next begins.
 */
import '#core/look/index.css'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { page } from 'vitest/browser'
import { it } from 'vitest'
import { Popover } from '#renderer/kit/popover/Popover.tsx'
import {
  PopoverArrow,
  PopoverContent,
  PopoverRoot,
  PopoverTitle,
  PopoverTrigger,
} from '#renderer/kit/popover/popoverParts.tsx'
import { ModalDialog, SheetDialog } from './TitledDialog.tsx'

/**
 * 63 characters times 60 makes 3780. The page behind shows the first 600; the long dialog and the
 * sheet get all of it.
 */
const lorem = 'What a session changes in your files shows here, line by line. '.repeat(60)

it.each(['dark', 'light'])('pictures %s', async (theme) => {
  await page.viewport(900, 600)
  // Set on the root element of the document, so that it also reaches what a popup may render
  // outside the container made below.
  document.documentElement.dataset.theme = theme
  document.documentElement.dataset.glass = 'frosted'
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  const shot = async (name: string, view: React.ReactNode) => {
    flushSync(() =>
      root.render(
        <div className="water" style={{ height: 600, padding: 40 }}>
          {lorem.slice(0, 600)}
          {view}
        </div>,
      ),
    )
    // `flushSync` puts the elements in the document, but transitions run on in real time; a
    // picture taken at once could catch them halfway.
    await new Promise((done) => setTimeout(done, 700))
    await page.screenshot({ path: `/work/main/node_modules/.shots-popups/${name}-${theme}.png` })
    // Unmounts the view. The next one may be of the same type in the same place, as with `dialog`
    // and `long`: without this React would update the open dialog instead of opening a new one.
    flushSync(() => root.render(null))
    await new Promise((done) => setTimeout(done, 300))
  }
  await shot(
    'popover',
    <Popover
      open
      trigger={<button type="button">People</button>}
      title="Two people are here"
      description="Messages go to everyone in this session."
    >
      Something below
    </Popover>,
  )
  await shot(
    'dialog',
    <ModalDialog
      open
      title="Turn on full access?"
      closeLabel="Close"
      description="Tools will run without asking, and commands can reach anything on this computer."
      actions={
        <>
          <button type="button">Cancel</button>
          <button type="button">Turn on</button>
        </>
      }
    />,
  )
  await shot(
    'long',
    <ModalDialog
      open
      title="Turn on full access?"
      closeLabel="Close"
      description="Tools will run without asking."
      actions={
        <>
          <button type="button">Cancel</button>
          <button type="button">Turn on</button>
        </>
      }
    >
      <p>{lorem}</p>
    </ModalDialog>,
  )
  await shot(
    'sheet',
    <SheetDialog open title="Keyboard shortcuts" closeLabel="Close" description="Tools will run without asking.">
      <p>{lorem}</p>
    </SheetDialog>,
  )
  await shot(
    'arrow',
    <PopoverRoot open>
      <PopoverTrigger>Trigger</PopoverTrigger>
      <PopoverContent side="right" className="glass" sideOffset={12} style={{ padding: 20 }}>
        <PopoverArrow style={{ width: 8, height: 8, background: 'red' }} />
        <PopoverTitle>Ti</PopoverTitle>
        <p>a</p>
        <p>b</p>
        <p>c</p>
      </PopoverContent>
    </PopoverRoot>,
  )
  root.unmount()
})
