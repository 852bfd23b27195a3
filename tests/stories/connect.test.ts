/** How a person gets a model: on a fresh start, after a key was refused, and in another window. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { filesWith, type Place } from '../helpers/place.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { type ModelService, type ModelServiceNeeds, startModelService } from '../modelService/service.ts'
import { lastRow } from './steps.ts'

/**
 * Both keys begin alike, and the search field is expected to take either of them for a key. The
 * word "Only" in the first is what a later test swaps to make a third key.
 */
const key = 'sk-proj-Onlyforthistest0123456789abcdef'
const wrongKey = 'sk-proj-Neverissuedtoanybody9876543210'

/** A provider that everybody knows, played by a service on this computer. */
async function withProvider(place: Place, needs: ModelServiceNeeds = {}): Promise<ModelService> {
  // What a test needs is spread last, so its own key or models win over the ones given here.
  const service = await startModelService({ key, models: ['gpt-5.2', 'gpt-5-mini'], ...needs })
  onTestFinished(service.end)
  const address = service.address('responses')
  writeFileSync(join(place.environment.RIDAVUZ_HOME!, 'config.toml'), `[providers.openai]\naddress = "${address}"\n`)
  return service
}

/** Keys are kept without a keyring. */
const environment = { RIDAVUZ_SECRET_BACKEND: 'file' }

/**
 * Asks for a dialog by its role alone, so it matches every one that is open. Where two may lie on
 * top of each other, the caller has to pick one.
 */
const connectDialog = ({ page }: MainWindow) => page.getByRole('dialog')

/**
 * The text goes to whatever has the focus, as if pasted, so the dialog must be open with its
 * search field ready. Pasting a key there brings up the key field, and Enter sends it. This
 * returns before the key has been judged, so callers wait for the outcome themselves.
 */
async function pasteKey(window: MainWindow, text: string) {
  await connectDialog(window).getByRole('searchbox', { name: 'Find a provider or paste a key' }).waitFor()
  await window.page.keyboard.insertText(text)
  await connectDialog(window).getByRole('textbox', { name: 'API key' }).waitFor()
  await window.page.keyboard.press('Enter')
}

test('from a fresh start to work that a model has done', async () => {
  const place = placeForTest({ fresh: true })
  const notes = join(place.folder, 'notes.txt')
  writeFileSync(notes, 'Water the plants on Monday.\n')
  // Each "then" ends one answer of the model, so there are three: reading the notes, then the edit
  // together with the command, and at last the closing words. The service plays them when the
  // message is exactly the one named here.
  const service = await withProvider(place, {
    plays: {
      'Move it to Friday': [
        'think The day stands in the notes.',
        'call read_file {"path":"notes.txt"}',
        'then',
        'call edit_file {"path":"notes.txt","old_text":"Monday","new_text":"Friday"}',
        'call exec_shell {"command":"cat notes.txt"}',
        'then',
        'say Done: the plants get their water on Friday.',
      ].join('\n'),
    },
  })
  // No environment is passed, unlike in the next two tests, so no way of keeping keys is set here.
  // That is why the dialog is expected to mention the missing keyring.
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await window.button('Trust this folder').click()
  await window.page.getByRole('heading', { name: 'Connect a model to get started.' }).waitFor()
  await window.button('Look around without a model').waitFor()

  await window.button(/^Show all \d+ providers$/).click()
  await pasteKey(window, key)
  await connectDialog(window).getByText('This computer has no keyring').waitFor()
  await connectDialog(window).getByRole('button', { name: 'GPT-5 mini' }).click()
  await connectDialog(window).waitFor({ state: 'detached' })
  await window.page.getByRole('heading', { name: 'What are we working on today?' }).waitFor()

  await window.send('Move it to Friday')
  // Approval is asked for twice, first for the edit of notes.txt and then for the command. Reading
  // the file is not among them, so a third question would leave the story waiting.
  for (const words of ['notes.txt', 'cat notes.txt']) {
    await window.approval.getByText(words).first().waitFor()
    await window.button('Allow once').click()
  }
  await expect.poll(() => lastRow(window)).toContain('Done: the plants get their water on Friday.')
  await window.idle()
  // The think line of the script has to show up as a folded thought at the head of the reply.
  expect(await lastRow(window)).toMatch(/^reply: Thought/)
  expect(readFileSync(notes, 'utf8')).toBe('Water the plants on Friday.\n')
  // The set folds all requests into the different models they named. It is equal only if every
  // request went to the model that was clicked, and a single one without a model would break it.
  expect(new Set(service.asked().map(({ heard }) => heard?.model))).toEqual(new Set(['gpt-5-mini']))
  const cost = await window.transcript.locator('[data-reply-usage]').getAttribute('data-reply-usage')
  // The last part wants a price below one dollar but with digits after the point, such as $0.0012,
  // so a model without a known price would fail here.
  expect(cost).toMatch(/^gpt-5-mini · .* total tokens · .* · \$0\.\d+$/)

  await application.quit()
  // Quitting comes first, so that whatever is written on the way out is searched too. The output
  // of the application is searched along with its files.
  expect([filesWith(place, key), application.output().includes(key)]).toEqual([[], false])
  // Asked by the browser, a person would keep the key there with one click.
  const browser = readFileSync(join(place.userData, 'browser', 'Default', 'Preferences'), 'utf8')
  expect(JSON.parse(browser)).toMatchObject({ credentials_enable_service: false })
})

test('a refused key stays in its field alone, and one that is revoked later is replaced where that shows', async () => {
  const place = placeForTest({ fresh: true })
  const service = await withProvider(place)
  const application = await startForTest(place, { environment })
  const window = windowOf(application.page)
  await window.button('Trust this folder').click()
  await window.button(/^Show all \d+ providers$/).click()
  await pasteKey(window, wrongKey)
  const field = connectDialog(window).getByRole('textbox', { name: 'API key' })
  await connectDialog(window).getByText('This key wasn’t accepted.').waitFor()
  // The person can correct the refused key, because it is still in the field. Its value is a
  // property of the input and is not part of the markup that content() returns, so the next line
  // fails only if the key was also written elsewhere in the page.
  expect(await field.inputValue()).toBe(wrongKey)
  expect(await window.page.content()).not.toContain(wrongKey)

  await field.fill(key)
  await field.press('Enter')
  await connectDialog(window).getByRole('button', { name: 'GPT-5 mini' }).click()
  await connectDialog(window).waitFor({ state: 'detached' })
  await window.talk('Hello')

  // The new key begins "sk-proj-Another" and is otherwise the same. From the next line on the
  // service wants this one, while the application still holds the old one and learns of the change
  // from its next request.
  const newKey = key.replace('Only', 'Another')
  service.revoke(newKey)
  await window.send('Are you still there?')
  await window.transcript.getByRole('alert').getByRole('button', { name: 'Open models' }).click()
  await window.button(/^Replace key/).click()
  // The key field opens in a dialog above the list of models, so two dialogs can match and the
  // last is the upper one.
  await connectDialog(window).last().getByRole('textbox', { name: 'API key' }).fill(newKey)
  await window.page.keyboard.press('Enter')
  await connectDialog(window).getByRole('textbox', { name: 'API key' }).waitFor({ state: 'detached' })
  // Only the dialog with the key has gone by now. Escape closes the one below it, so that the
  // conversation can be used again.
  await window.page.keyboard.press('Escape')
  await window.talk('And now?')
  await application.quit()
  // Only the refused key is looked for. The accepted ones are kept in a file in this test and
  // would rightly be found.
  expect([filesWith(place, wrongKey), application.output().includes(wrongKey)]).toEqual([[], false])
})

test('one key is enough for every folder, also after a restart', async () => {
  const place = placeForTest({ fresh: true })
  // The folder must exist before the chooser opens, since it is picked there by its name.
  mkdirSync(join(place.root, 'second'))
  await withProvider(place)
  const application = await startForTest(place, { environment })
  const first = windowOf(application.page)
  await first.button('Trust this folder').click()
  const second = windowOf(await application.openWindow(first.page))
  await second.sidebar.getByRole('button', { name: 'Choose folder' }).click()
  await pointer.chooseFolder(await application.dialog('chooser'), 'second')
  await second.button('Trust this folder').click()
  // The second window is left waiting on this page while the key is entered in the first. It is
  // not touched again until its heading has changed by itself.
  await second.page.getByRole('heading', { name: 'Connect a model to get started.' }).waitFor()

  await first.button(/^Show all \d+ providers$/).click()
  await pasteKey(first, key)
  await connectDialog(first).getByRole('button', { name: 'GPT-5 mini' }).click()
  await second.page.getByRole('heading', { name: 'What are we working on today?' }).waitFor()
  await second.talk('Hello')
  await application.quit()

  const again = windowOf((await startForTest(place, { environment })).page)
  await again.talk('Hello again')
  // These words come from the model service. Without a model the answer would be the one that the
  // next test expects, so this shows that the key was found again after the restart.
  expect(await lastRow(again)).toContain('I heard')
})

test('whoever has no model can look around without one', async () => {
  const place = placeForTest({ fresh: true })
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await window.button('Trust this folder').click()
  await window.button('Look around without a model').click()
  await window.page.getByRole('heading', { name: 'What are we working on today?' }).waitFor()
  await window.talk('What is here')
  // The reply says openly that no model wrote it, and it comes although this place has neither a
  // key nor a provider.
  expect(await lastRow(window)).toContain('I work without a language model')
})
