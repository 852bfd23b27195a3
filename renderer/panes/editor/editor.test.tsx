/*
 * Drives the editor pane in a browser against a disk whose files the tests can change, and checks
 * typing, saving, undoing, closing tabs and files that change underneath. Tests open their files
 * with showEditor, which serves the disk, shows the panel and waits for an editor. Then they type
 * and poll the page or the files. A change by somebody else is an entry set in files, often
 * followed by lookAgain. Drafts and stores outlast a single test, so what would disturb the next
 * one is undone at the end.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { discardEditorDraft } from '#renderer/panes/drafts/drafts.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { provenanceSpot } from '#renderer/review/provenanceSpot.ts'
import { openFileInEditor, setFollowAgent, WorkPaneStore, workPaneScopeKey } from '#renderer/shell/stores/workPane.ts'
import { createDisk } from './testing/disk.ts'

/**
 * The tests pass false as the last entry for a file that merely shows, without the person having
 * asked for it; such a file doesn't take the focus.
 */
type Open = [path: string, line?: number, isAsked?: boolean]

async function showEditor(files: Parameters<typeof createDisk>[0], ...open: Open[]) {
  const disk = createDisk(files)
  const state = hostState()
  const shown = await showPanel({ state, listing: { workspace: state.workspace } })
  disk.serve(shown.world)
  const app = { activeId: shown.id, readThread: shown.id }
  const scope = workPaneScopeKey(state, app, { kind: 'thread', conversationId: null })
  // Opened in turn, so the last one is in front: a test that needs a neighbouring tab names the
  // file it writes in last.
  for (const [path, line, isAsked] of open) openFileInEditor(() => {}, path, scope, line, isAsked)
  // What is left unsaved would have its tab in the next test.
  onTestFinished(async () => {
    // Only the files of this list are cleared, so a test that writes in one it opens later must
    // discard that draft itself.
    for (const [path] of open) await discardEditorDraft(state.account.person?.id ?? null, state.workspace, path)
  })
  // Only TextEditor sets this attribute, so the first file in front has to be one that can be
  // shown as text.
  await expect.poll(() => one('[data-editor]')).not.toBeNull()
  return { ...disk, ...shown }
}

const { keyboard } = userEvent
/**
 * CodeMirror draws only the lines near the visible part of a long text, so this gives the whole
 * text for short files only.
 */
const text = () => [...document.querySelectorAll('.cm-line')].map((line) => line.textContent).join('\n')
const isInText = () => document.activeElement?.closest('[data-editor]') !== null
const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const isSaid = (words: string | RegExp) => expect.element(page.getByText(words, { exact: true })).toBeVisible()
/** The window is seen again, so the pane looks at the disk at once. */
const lookAgain = () => document.dispatchEvent(new Event('visibilitychange'))

it('opens a file at its line, ready to write; what is saved is what was typed and nothing else', async () => {
  // A byte order mark and mixed line ends, none of which the editor's own text shows. The saved
  // file must be this same string with a single x added.
  const before = '\uFEFFone\r\ntwo\nthree\r\nfour\r\n'
  const { files, log } = await showEditor({ 'aa.ts': before }, ['aa.ts', 3])
  await expect.poll(isInText).toBe(true)
  await keyboard('x')
  await isSaid('Not saved yet')
  await keyboard('{Control>}ss{/Control}')
  await expect.poll(() => files.get('aa.ts')).toBe(before.replace('three', 'xthree'))
  await isSaid('Saved')
  expect(log).toEqual(['aa.ts'])
  const written = text()
  // Undo reaches back past the save, so saving must not end the history.
  await keyboard('{Control>}z{/Control}')
  expect(text()).not.toBe(written)
  await keyboard('{Control>}y{/Control}')
  expect(text()).toBe(written)
})

it('indents with Tab, which leads on after Escape', async () => {
  await showEditor({ 'qq.ts': 'if (a) {\n  b\n}' }, ['qq.ts', 2])
  await expect.poll(isInText).toBe(true)
  // The cursor goes to column 1 of a line indented by 2. Tab fills up to the next step with one
  // blank, not two, so c lands after two blanks and the third stays behind it.
  await keyboard('{ArrowRight}{Tab}c')
  expect(text()).toBe('if (a) {\n  c b\n}')
  await keyboard('{Shift>}{Tab}{/Shift}')
  expect(text()).toBe('if (a) {\nc b\n}')
  await keyboard('{Escape}{Tab}')
  expect(isInText()).toBe(false)
})

it('leaves the indentation of a line that moves down, when one has written in front of it', async () => {
  await showEditor({ 'rr.yaml': 'a:\n    b: 1' }, ['rr.yaml', 2])
  await expect.poll(isInText).toBe(true)
  await keyboard('x:{Enter}y:{Enter}')
  expect(text()).toBe('a:\nx:\ny:\n    b: 1')
  // Two blanks stand before the cursor and two after it. Enter repeats the first two on the new
  // line, so b keeps its 4.
  await keyboard('{ArrowRight}{ArrowRight}z:{Enter}')
  expect(text()).toBe('a:\nx:\ny:\n  z:\n    b: 1')
  // Seven steps left pass the two blanks and the comment, so the cursor stands right after the 1.
  // As more than blanks is in front of it, the editor's own Enter runs: it drops the gap and
  // indents by 4.
  await keyboard('{End}  # one{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}{Enter}')
  expect(text()).toBe('a:\nx:\ny:\n  z:\n    b: 1\n    # one')
})

it('shows at once what others write, and asks whoever is writing; reloading can be undone', async () => {
  const { files } = await showEditor({ 'bb.ts': 'one\ntwo\nthree' }, ['bb.ts', 2])
  await expect.poll(isInText).toBe(true)
  files.set('bb.ts', 'zero\none\ntwo\nthree')
  lookAgain()
  await expect.poll(text).toContain('zero')
  await isSaid('Line 3, column 1')

  await keyboard('mine ')
  files.set('bb.ts', 'zero\none\ntwo\nfour')
  lookAgain()
  await isSaid(/^This file changed on disk while you were editing/)
  // While the question is open, the typed text stays and nothing from the disk is mixed into it.
  expect(text()).toBe('zero\none\nmine two\nthree')
  await press('Reload')
  await expect.poll(text).toBe('zero\none\ntwo\nfour')
  await expect.poll(isInText).toBe(true)
  // Reloading is one step of the history, so a single undo brings back the typed text, and with it
  // the unsaved state.
  await keyboard('{Control>}z{/Control}')
  expect(text()).toBe('zero\none\nmine two\nthree')
  await isSaid('Not saved yet')
})

it('replaces no version that the person hasn’t seen, and no tab goes with text that isn’t saved', async () => {
  const { files } = await showEditor({ 'cc.ts': 'one', 'next.ts': '' }, ['next.ts'], ['cc.ts'])
  await expect.poll(isInText).toBe(true)
  await keyboard('mine ')
  files.set('cc.ts', 'theirs')
  // There is no lookAgain before this: saving itself has to find out that the disk holds another
  // version than the one that was read.
  await keyboard('{Control>}s{/Control}')
  await press('Read file again')
  await expect.element(page.getByRole('region', { name: 'Your version beside the file on disk' })).toBeVisible()

  await expect.poll(isInText).toBe(true)
  await keyboard('{Control>}w{/Control}')
  // Saving from the dialog meets the same conflict. The dialog closes, but the tab stays and the
  // disk keeps the other version.
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => one('[role=dialog]')).toBeNull()
  expect(WorkPaneStore.getState().editorPath).toBe('cc.ts')
  expect(files.get('cc.ts')).toBe('theirs')

  // Only this choice lets the next save replace what the others wrote.
  await press('Keep your version')
  await press('Save')
  await expect.poll(() => files.get('cc.ts')).toBe('mine one')
  await isSaid('Saved')
  await keyboard('{Control>}w{/Control}')
  await expect.poll(() => WorkPaneStore.getState().editorTabs).toEqual(['next.ts'])
  await expect.poll(isInText).toBe(true)
  // With the last tab gone there is no text left to take the focus, so the pane itself must get
  // it, or the keyboard would be lost.
  await keyboard('{Control>}w{/Control}')
  await expect.poll(() => document.activeElement).toBe(one('[data-pane="editor"]'))
})

it('keeps the keyboard when the next file can’t be opened, and when it can be again', async () => {
  // late.ts isn't on the disk yet, so closing jj.ts brings a file to the front that can't be
  // opened.
  const { files } = await showEditor({ 'jj.ts': 'one' }, ['late.ts'], ['jj.ts'])
  await expect.poll(isInText).toBe(true)
  await keyboard('{Control>}w{/Control}')
  await isSaid('Couldn’t open this file. Try again.')
  await expect.poll(() => document.activeElement?.closest('[data-pane="editor"]')).not.toBeNull()
  files.set('late.ts', 'two')
  lookAgain()
  await expect.poll(isInText).toBe(true)
})

it('what the person takes back gives way to what others have written meanwhile', async () => {
  const { files } = await showEditor({ 'gg.ts': 'one' }, ['gg.ts'])
  await expect.poll(isInText).toBe(true)
  await keyboard('x')
  files.set('gg.ts', 'theirs')
  lookAgain()
  await isSaid(/^This file changed on disk while you were editing/)
  // Undo leaves the text as it was read, so nothing of the person's can be lost and the version on
  // disk comes in without a question.
  await keyboard('{Control>}z{/Control}')
  await expect.poll(text).toBe('theirs')
})

it('finds a line where it stands by now, though the file was open before the agent changed it', async () => {
  const { files } = await showEditor({ 'hh.ts': 'one\ntwo' }, ['hh.ts'])
  await expect.poll(isInText).toBe(true)
  files.set('hh.ts', 'zero\n'.repeat(50) + 'here')
  openFileInEditor(() => {}, 'hh.ts', WorkPaneStore.getState().editorTarget!, 51)
  await isSaid('Line 51, column 1')
})

it('what is typed while a file is being saved stays, unsaved', async () => {
  const { files, state } = await showEditor({ 'dd.ts': '' }, ['dd.ts'])
  await expect.poll(isInText).toBe(true)
  let resolve = () => {}
  // The promise stays open until resolve is called, so the second word is typed while the first is
  // still being saved.
  state.isSlow = new Promise((done) => (resolve = done))
  await keyboard('one{Control>}s{/Control} two')
  resolve()
  await expect.poll(() => files.get('dd.ts')).toBe('one')
  await isSaid('Not saved yet')
  await keyboard('{Control>}s{/Control}')
  await expect.poll(() => files.get('dd.ts')).toBe('one two')
})

it('what has become too long to be read at once is saved all the same', async () => {
  const { files, state } = await showEditor({ 'kk.ts': 'one' }, ['kk.ts'])
  await expect.poll(isInText).toBe(true)
  // Lowered only after the file is open, so the first read still succeeds. The text to be saved
  // has 8 characters, more than these 5.
  state.longest = 5
  await keyboard('much {Control>}s{/Control}')
  await isSaid('Saved')
  expect(files.get('kk.ts')).toBe('much one')
})

it('what the agent adds to a file right after it was saved is no conflict', async () => {
  const { files } = await showEditor({ 'ii.ts': 'one' }, ['ii.ts'])
  await expect.poll(isInText).toBe(true)
  // Whatever the save writes gets the agent's words at once, before the pane can read it back. The
  // call goes through the prototype because files.set would call itself without end.
  files.set = (path, text) => Map.prototype.set.call(files, path, `${text} theirs`)
  await keyboard('x{Control>}s{/Control}')
  await expect.poll(text).toBe('xone theirs')
  await isSaid('Saved')
})

it('says that a file was deleted meanwhile, and saving makes it anew', async () => {
  const { files } = await showEditor({ 'ee.ts': 'one' }, ['ee.ts'])
  await expect.poll(isInText).toBe(true)
  files.delete('ee.ts')
  lookAgain()
  await isSaid('This file was deleted or has another name now.')
  // The text is still there to write in although its file is gone, and with a change to save the
  // notice also says what saving does.
  await keyboard('x')
  await isSaid(/Saving makes it anew/)
  await keyboard('{Control>}s{/Control}')
  await expect.poll(() => files.get('ee.ts')).toBe('xone')
  await isSaid('Saved')
  await expect.element(page.getByText(/was deleted/)).not.toBeInTheDocument()
})

it('lets the person decide about a file that is no text any more', async () => {
  const { files, reads } = await showEditor({ 'jj.ts': 'one' }, ['jj.ts'])
  await expect.poll(isInText).toBe(true)
  await keyboard('x')
  files.set('jj.ts', { base64: btoa('\0\x01') })
  const { whole } = reads
  // Each look reads the beginning again, and the loop waits for that so that no two looks fall
  // together. The whole file may be read only once in all three.
  for (const _ of [1, 2, 3]) {
    const { beginning } = reads
    lookAgain()
    await expect.poll(() => reads.beginning).toBeGreaterThan(beginning)
  }
  expect(reads.whole, 'however often one looks').toBe(whole + 1)
  await keyboard('{Control>}s{/Control}')
  await press('Read file again')
  await press('Keep your version')
  await press('Save')
  await expect.poll(() => files.get('jj.ts')).toBe('xone')

  await keyboard('y')
  files.set('jj.ts', { base64: btoa('\0\x02') })
  await keyboard('{Control>}s{/Control}')
  await press('Read file again')
  // The other way out: the typed text is given up, and since the disk holds no text, a notice
  // takes the editor's place.
  await press('Use the file on disk')
  await isSaid('This file can’t be shown as text.')
})

it('a file that merely shows leaves the focus where it is; put away and back, it is as it was left', async () => {
  const lines = Array.from({ length: 300 }, (_, at) => `line ${at}`).join('\n')
  await showEditor({ 'ff.ts': lines }, ['ff.ts', 200, false])
  await isSaid('Line 200, column 1')
  expect(isInText()).toBe(false)
  one('.cm-content')!.focus()
  await keyboard('x')
  const top = () => one('.cm-scroller')?.scrollTop
  // Without this the comparison below would also hold for a pane that never scrolled.
  await expect.poll(top).toBeGreaterThan(1000)
  const before = top()

  expect(provenanceSpot()).toMatchObject({ path: 'ff.ts', line: 200, text: 'xline 199' })
  tab('overview').click()
  await expect.poll(() => one('.cm-scroller')).toBeNull()
  // The editor's clean-up takes its spot back, so commands about a line have none while another
  // tab shows.
  expect(provenanceSpot()).toBeNull()
  tab('editor').click()
  await expect.poll(top).toBe(before)
  one('.cm-content')!.focus()
  // The view was made anew, so undo works here only if the history outlasts it.
  await keyboard('{Control>}z{/Control}')
  await expect.poll(() => one('.cm-activeLine')?.textContent).toBe('line 199')
})

it('back from another conversation each file is as it was left, whatever was written in it there', async () => {
  const { world, id } = await showEditor({ 'pp.ts': 'one\ntwo' }, ['pp.ts', 2])
  await expect.poll(isInText).toBe(true)
  await keyboard('mine ')
  world.thread('next', { workspace: hostState().workspace })
  writeHash('#/c/next')
  await expect.poll(() => WorkPaneStore.getState().editorTarget).toContain('"next"')
  // Nothing was opened in this conversation, yet the unsaved text shows here too, as the workspace
  // is the same.
  await expect.poll(text).toBe('one\nmine two')
  one('.cm-content')!.focus()
  await keyboard('too ')
  writeHash(`#/c/${id}`)
  await expect.poll(() => WorkPaneStore.getState().editorTarget).toContain(id)
  // The first words take 5 characters and those from the other conversation 4, so the cursor kept
  // here moves along to column 10.
  await isSaid('Line 2, column 10')
  one('.cm-content')!.focus()
  // Two undos, which take back the words typed in both conversations.
  await keyboard('{Control>}zz{/Control}')
  expect(text()).toBe('one\ntwo')
})

it('the files of a followed agent take turns in one tab, beside those that the person opens', async () => {
  setFollowAgent(true)
  onTestFinished(() => setFollowAgent(false))
  await showEditor({ 'll.ts': '', 'mm.ts': '', 'nn.ts': '', 'oo.ts': '' }, ['ll.ts'])
  const tabs = () => WorkPaneStore.getState().editorTabs.join(' ')
  // Each step has a path, whether the person asked for it, and the tabs expected afterwards. nn.ts
  // comes from the agent and gets a tab, which oo.ts then takes over, while ll.ts and mm.ts stay.
  const steps: [string, boolean, string][] = [
    ['mm.ts', true, 'll.ts mm.ts'],
    ['nn.ts', false, 'll.ts mm.ts nn.ts'],
    ['oo.ts', false, 'll.ts mm.ts oo.ts'],
  ]
  for (const [path, isAsked, left] of steps) {
    openFileInEditor(() => {}, path, WorkPaneStore.getState().editorTarget!, null, isAsked)
    await expect.poll(tabs).toBe(left)
    await expect.poll(() => one('[data-editor]')?.dataset['editor']).toBe(path)
  }
})
