/*
 * Drives rewinding in a real browser page: the double Escape that opens the picker, the dialog
 * that previews and confirms, and the receipt of a turn. Each test gets its view from showView,
 * and where requests matter it replaces world.answer, which replies by the request's method and
 * path. The dialog's progress is read from the data-file-rewind attribute, and world.fake.asked
 * tells afterwards what was sent. The import of register.ts is there for its side effect alone.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { LateRewindPicker } from '#renderer/composer/view/ConversationFooter.tsx'
import { askRewind } from '#renderer/composer/view/rewind.ts'
import { field, one, showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { showTurnReceipt } from '#renderer/transcript/replyActions/turnReceipt.ts'
import './register.ts'

/**
 * Without exact, a name would also match as part of a longer one, whatever its case.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
/**
 * Looks at the page anew on each call, so it can be handed to expect.poll as it is.
 */
const state = () => one('[data-file-rewind]')?.dataset.fileRewind

describe('Escape, pressed twice', () => {
  beforeAll(LateRewindPicker.load)

  /** At once: between two real keys a busy machine lets more time go by than a person. */
  function escapeTwice(modifiers: KeyboardEventInit = {}) {
    // Both events go out in one task, well within the 600 ms that useDoubleEscape allows. They
    // must bubble to reach its listener on the window, and be cancelable for its preventDefault to
    // count.
    const press = { key: 'Escape', bubbles: true, cancelable: true, ...modifiers }
    for (let time = 0; time < 2; time++) document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', press))
  }

  it.each<[string, string, KeyboardEventInit, boolean]>([
    ['in an empty composer', '', {}, true],
    ['over what somebody writes', 'words', {}, false],
    ['with a modifier', '', { shiftKey: true }, false],
  ])('%s', async (_, words, modifiers, opens) => {
    await showView()
    // Filling also moves the focus into the field, and escapeTwice sends its keys to whatever has
    // the focus.
    await userEvent.fill(field(), words)
    escapeTwice(modifiers)
    // Where nothing should open, a poll alone would pass at once. The pause gives a wrongly opened
    // picker 50 ms to show itself.
    await pause(50)
    await expect.poll(() => one('[data-rewind]') !== null).toBe(opens)
  })

  it('too slowly, or while a turn runs, opens nothing', async () => {
    const { start } = await showView()
    field().focus()
    await userEvent.keyboard('{Escape}')
    // 700 ms is more than the 600 ms allowed, so the next Escape counts as a new first press and
    // opens nothing.
    await pause(700)
    await userEvent.keyboard('{Escape}')
    expect(one('[data-rewind]')).toBeNull()
    start()
    await expect.element(button('Stop')).toBeVisible()
    escapeTwice()
    expect(one('[data-rewind]')).toBeNull()
  })

  it('shows the messages with the newest in focus; Escape leads back, Enter asks about one', async () => {
    await showView()
    field().focus()
    escapeTwice()
    await expect.poll(() => document.activeElement?.textContent).toContain('Why so slow?')
    await userEvent.keyboard('{Escape}')
    // The focus must be back before the next double press: isIdle turns down keys that come from
    // inside the picker.
    await expect.poll(() => document.activeElement).toBe(field())
    escapeTwice()
    await expect.poll(() => document.activeElement?.role).toBe('option')
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('dialog')).toHaveTextContent('Why so slow?')
    await expect.element(button('Cancel')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.poll(() => document.activeElement).toBe(field())
  })
})

describe('the dialog', () => {
  const preview = { turn_ids: ['turn'], paths: ['src/a.ts'], summary: 'b.ts stays as it is.' }

  // The second argument answers the lookup of the preview, the first the request that restores the
  // files. world.answer is set before askRewind, because the lookup starts as soon as the request
  // is heard.
  async function ask(undo: RequestResult, before: RequestResult = ok(preview)) {
    const view = await showView()
    view.world.answer = (line) => {
      if (line === 'GET /v1/runtime/info') return ok({ capabilities: { thread_patch_undo_turn_id: true } })
      if (line.startsWith('GET') && line.includes('/patch-undo')) return before
      if (line.startsWith('POST') && line.endsWith('/patch-undo')) return undo
      // A path that ends in '/patch-undo' doesn't end in '/undo', so the two requests can't be
      // mixed up here.
      return line.endsWith('/undo') ? ok({ id: 'copy', original_user_text: 'Why so slow?' }) : undefined
    }
    askRewind({ threadId: view.id, turnId: 'turn', text: 'Why so slow?' })
    await expect.poll(state).not.toBe('loading')
    return view
  }

  it('says what stays before it says what returns, and sends back what it has shown', async () => {
    const { world } = await ask(ok({ id: 'copy', patch_result: { files_restored: true, summary: null } }))
    await expect.poll(() => textOf('[data-file-rewind="ready"]')).toMatch(/^b\.ts stays as it is\..*src\/a\.ts$/)
    await button(translate('rewind.confirm')).click()
    await expect.poll(state).toBe('done')
    expect(textOf('[data-file-rewind="done"]')).toBe('src/a.ts')
    await expect.element(page.getByRole('dialog')).toHaveAccessibleName('Restored')
    // The expected turns and paths are those of the preview, handed on by goBack without a second
    // lookup.
    expect(world.fake.asked('POST').at(-1)?.body).toEqual({
      turn_id: 'turn',
      expected_turn_ids: ['turn'],
      expected_paths: ['src/a.ts'],
    })
  })

  it('offers to leave the files alone when they have changed since', async () => {
    // This code is one of RESTORE_FALLBACK_CODES, so failureOf sets canLeaveFiles. Choosing the
    // conversation then clears the refusal, and as only 'files' has been tried, confirming is
    // possible again.
    await ask(refusal(409, 'workspace_changed_since_turn', 'Files have changed since.'))
    await button(translate('rewind.confirm')).click()
    await expect.poll(state).toBe('refused')
    await button(translate('rewind.conversation_title')).click()
    await button(translate('rewind.conversation_confirm')).click()
    await expect.poll(state).toBe('done')
    await expect.element(page.getByRole('dialog')).not.toHaveAccessibleName('Restored')
    // It waits there, whoever opens the copy and when.
    await expect.poll(() => readRecord('draft:[null,"copy"]')).toMatchObject({ text: 'Why so slow?' })
  })

  it('doesn’t do twice what may have been done', async () => {
    const { world } = await ask(lost)
    await button(translate('rewind.confirm')).click()
    await expect.poll(state).toBe('uncertain')
    // Changing the mode clears the result but not the list of what was tried. Back in 'files',
    // that mode is still in the list, so canConfirm stays false.
    await button(translate('rewind.mode_conversation_short')).click()
    await button(translate('rewind.mode_files_short')).click()
    await expect.element(button(translate('rewind.confirm'))).toBeDisabled()
    // The preview is a GET on the same path, hence the filter by method.
    expect(world.fake.asked('/patch-undo').filter(({ method }) => method === 'POST')).toHaveLength(1)
  })
})

it('reads a receipt, and tells none from one that didn’t come', async () => {
  const { world, id } = await showView()
  // The function below reads this variable at each request, so a new value changes what the next
  // try gets.
  let answer: RequestResult = refusal(500)
  world.answer = (line) => (line.includes('/receipt?') ? answer : undefined)
  showTurnReceipt(id, 'turn')
  const dialog = page.getByRole('dialog')
  await expect.element(dialog).toHaveTextContent(translate('receipts.not_loaded'))
  // Blanks alone are a successful reply without a receipt, and must read differently from the
  // failed request before.
  answer = ok('  ')
  await button('Try again').click()
  await expect.element(dialog).toHaveTextContent(translate('receipts.unavailable'))
  answer = ok('## Files\n\n- Wrote `a.ts`')
  await button('Try again').click()
  await expect.element(dialog.getByRole('heading', { name: 'Files' })).toBeVisible()
  expect(world.fake.asked('/receipt').at(-1)?.path).toBe(`/v1/threads/${id}/turns/turn/receipt?format=md`)
})
