/*
 * Drives a whole composer in a real browser with pastes, drops and keys, and checks the way of
 * attachments from there into the draft, the tray and the sent message. Most tests start with
 * showComposer, act through the helpers it returns, and then read the page or the draft. Reading
 * files takes time, so they wait for the draft's preparing promise before they look at what was
 * added.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import {
  all,
  later,
  one,
  picture,
  problemText,
  showComposer,
  transferOf,
} from '#renderer/composer/box/testing/composer.tsx'
import { imagePayloads } from '#renderer/foundation/attachments/items.ts'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import { setWorkspaceFileDrag } from '#renderer/transcript/setup/workspaceFileDrag.ts'

const lines = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}`).join('\n')
const host = { pathForFile: async (file: object) => `/work/docs/${(file as File).name}` }
/**
 * Read from the drawn entries in their order on the page, so it tells what the person sees rather
 * than what the draft holds.
 */
const kinds = () => all('[data-attachment]').map(({ dataset }) => dataset.attachment)

/** Answers whether the browser was kept from doing its own. */
const drag = (type: string, target: Element, dataTransfer: DataTransfer) =>
  !target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))

it('makes an item of a long paste, but not in a block of code, and no more than ten', async () => {
  const { paste, type, draft } = showComposer()
  // paste answers whether the composer kept the browser from pasting. Fourteen lines are left to
  // the field; fifteen are enough for an item.
  expect(paste(lines(14))).toBe(false)
  // The eleventh paste answers true as well: takePaste stops the browser before makePastedItem
  // refuses, so the refused text doesn't land in the field either.
  for (let count = 0; count < 11; count++) expect(paste(lines(15))).toBe(true)
  await expect.poll(problemText).toBe(translate('composer.pasted_limit'))
  // Opens a block of code and leaves the caret inside it. The next long paste then goes to the
  // field as usual, and the items stay at ten.
  await type('```{Shift>}{Enter}{/Shift}')
  expect([paste(lines(15)), draft.getState().items.length]).toEqual([false, 10])
})

it('puts a pasted text into the message at the caret, where the person goes on', async () => {
  const { paste, type, field } = showComposer()
  // The caret stands between a and b. The pasted lines get a line break on each side, and the "!"
  // typed afterwards shows that the caret was left at their end, before the break that leads to b.
  await type('ab{ArrowLeft}')
  paste(lines(15))
  await page.getByRole('button', { name: 'Pasted text · 15 lines' }).click()
  await page.getByRole('button', { name: translate('composer.pasted_insert') }).click()
  await expect.poll(() => one('[data-pasted-preview]')).toBeNull()
  await userEvent.keyboard('!')
  expect([field().value, kinds()]).toEqual([`a\n${lines(15)}!\nb`, []])
})

it('leaves the image of a draft on the disk while another shows, and sends it after the return', async () => {
  const { paste, type, send, rest, draft, redraw } = showComposer()
  paste([await picture()])
  await draft.getState().preparing
  // Taken before the switch, to compare with what is sent after the return.
  const images = imagePayloads(draft.getState().items)
  // Another key shows a draft of its own, which is empty; the redraw without one brings the first
  // back with its image.
  redraw({ draftKey: 'another' })
  await expect.poll(() => draft.getState().items).toEqual([])
  redraw({})
  await expect.poll(kinds).toEqual(['image'])
  await type('look{Enter}')
  await rest()
  expect(send.mock.calls[0]?.slice(0, 2)).toEqual(['look', images])
})

it('sends words, pastes, paths and images as one message', async () => {
  const { paste, type, send, rest, draft } = showComposer({}, { host })
  paste([new File(['x'], 'my notes.md'), await picture()])
  await draft.getState().preparing
  paste(lines(15))
  await type('read{Enter}')
  await rest()
  const [text, images] = send.mock.calls[0]!
  // The file was added before the paste, yet its mention comes last in the text. The path is
  // shortened to the folder and quoted because of the space in the name, and the image travels
  // apart from the words.
  expect([text, images.length, kinds()]).toEqual([`read\n\n${lines(15)}\n\n@"docs/my notes.md"`, 1, []])
})

it('reads two batches one after the other, and sends nothing meanwhile', async () => {
  const { paste, draft, field, send } = showComposer()
  const six = await Promise.all(Array.from({ length: 6 }, () => picture()))
  // With words in place, only the reading of the files can keep Enter from sending.
  draft.setState({ text: 'look' })
  paste(six)
  paste(six)
  field().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  // This is the promise of the second batch, which itself waits for the first. Six are added, then
  // four of the next six, and the refusal of the rest shows the limit of ten.
  await draft.getState().preparing
  await expect.poll(() => kinds().length).toBe(10)
  expect([problemText(), send.mock.calls.length]).toEqual([translate('composer.images_count', { count: 10 }), 0])
})

it('removes items by key and by pointer, and the focus is never lost', async () => {
  const { paste, field } = showComposer({}, { host })
  paste(['a', 'b', 'c', 'd'].map((name) => new File(['x'], name)))
  await page.getByRole('button', { name: 'Remove d' }).click()
  expect(document.activeElement).toBe(field())
  // Shift and Tab lead from the field back to the button of c. Enter there counts as a key, and as
  // c is the last entry the focus goes to b.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}')
  expect(document.activeElement?.ariaLabel).toBe('Remove b')
  // Delete removes b and moves on to a; Backspace removes a, and with no neighbour left the field
  // gets the focus.
  await userEvent.keyboard('{Delete}{Backspace}')
  expect([kinds(), document.activeElement]).toEqual([[], field()])
})

it('gives dropped files to the composer under the pointer, else to the newest', async () => {
  const second = <Composer placeholder="" attach send={() => ({ kind: 'ok' })} />
  showComposer(
    {},
    {
      host,
      // The second composer is drawn after the first, so it registers later and counts as the
      // newest.
      around: (first) => (
        <>
          {first}
          {second}
        </>
      ),
    },
  )
  const [older, newer] = all('[data-composer]') as [HTMLElement, HTMLElement]
  const files = (name: string) => transferOf([new File(['x'], name)])
  drag('dragover', older, files('a'))
  await expect.poll(() => all('[data-dropping]')).toEqual([older])
  drag('drop', older, files('a'))
  // The body lies in neither composer, so this file goes to the newest one.
  drag('drop', document.body, files('b'))
  await expect
    .poll(() => [older, newer].map((it) => it.querySelector('[data-tray] .cut')?.textContent))
    .toEqual(['a', 'b'])
  expect(all('[data-dropping]')).toEqual([])
})

it.each(['a message is on its way', 'nothing can be sent yet'])('takes a pasted picture while %s', async (when) => {
  const isEarly = when === 'nothing can be sent yet'
  const { type, paste, send, draft, redraw, rest } = showComposer(
    isEarly ? { disabled: true, allowDraftWhileDisabled: true } : {},
  )
  // Holds the first answer back, so that the picture is pasted while the message is still on its
  // way. In the other case nothing has been sent yet, and the answer is ready by the time "look"
  // goes out.
  const answer = later<ComposerResult>()
  send.mockReturnValueOnce(answer.promise)
  if (!isEarly) await type('first{Enter}')
  expect(paste([await picture()])).toBe(true)
  await draft.getState().preparing
  await expect.poll(kinds).toEqual(['image'])
  answer.give({ kind: 'ok' })
  redraw({ disabled: false })
  await rest()
  await type('look{Enter}')
  await rest()
  // The last call is asked for because one of the two cases has sent "first" before.
  expect(send.mock.lastCall?.slice(0, 2)).toMatchObject(['look', [{ mime: 'image/png' }]])
})

it('takes no files where none may be attached, and still keeps the browser from opening them', async () => {
  const { paste, draft } = showComposer({ attach: false })
  expect(paste([await picture()])).toBe(false)
  // The drop is stopped before a taker is looked for, so the browser is held back even when no
  // composer accepts.
  expect(drag('drop', document.body, transferOf([await picture()]))).toBe(true)
  expect(draft.getState().preparing).toBeNull()
})

it('takes the words of copied cells, and not the picture that comes with them', async () => {
  const { field, draft } = showComposer()
  const clipboardData = transferOf([await picture()])
  clipboardData.setData('text/plain', lines(15))
  clipboardData.setData('text/html', '<table></table>')
  field().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await draft.getState().preparing
  // Text together with HTML marks the clipboard as coming from a document. Its picture is passed
  // over, and the fifteen lines become the only item.
  await expect.poll(kinds).toEqual(['pasted'])
})

it('mentions a file from the tree only when it was dragged in this conversation', async () => {
  const { type, field } = showComposer()
  await type('see')
  // The drag from "another" carries a different scope and must leave no trace. The one with null
  // matches this composer, so only src/null.ts is mentioned.
  for (const activeId of ['another', null]) {
    const data = new DataTransfer()
    setWorkspaceFileDrag(data, workPaneScopeKey(hostState(), { activeId, readThread: activeId }), `src/${activeId}.ts`)
    drag('drop', field(), data)
  }
  await expect.poll(() => field().value).toBe('see @src/null.ts ')
})
