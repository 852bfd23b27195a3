/*
 * Plays one whole first session for each entry of bothHands: a folder is trusted, a question is
 * answered, a command is approved, and a question from the agent gets its answer. The steps share
 * one place on disk and one window. Each step ends with the focus back in the composer, because
 * the next one types there. What the window says is checked against real files in the folder, and
 * at the end against the exit code.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { bothHands, focusComes } from '../helpers/hands.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { lastRow, openProject, say } from './steps.ts'

/** From now on, notes every length that the first reply has on the screen. */
const watchReply = ({ page }: MainWindow) =>
  page.evaluateHandle(() => {
    // The set stays in the page and goes on filling after this call has returned; the test holds
    // only a handle to it. A length that comes twice counts once.
    const lengths = new Set<number>()
    const look = () => lengths.add(document.querySelector('article[aria-label="Reply"]')?.textContent.length ?? 0)
    // Has to be in place before the question is sent, or the first pieces are missed. New nodes
    // come as childList, text that grows inside a node as characterData.
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true })
    return lengths
  })

test.each(bothHands)(
  'from a fresh start to a conversation in which the agent has asked and worked, $name',
  async (hands) => {
    const place = placeForTest()
    writeFileSync(join(place.folder, 'notes.txt'), 'TODO: water the plants\n')
    const application = await startForTest(place, { words: [] })
    const window = windowOf(application.page)

    await openProject(hands, application, window)
    await window.page.getByRole('group', { name: 'May I work in this folder?' }).getByTitle(place.folder).waitFor()
    await hands.press(window.button('Trust this folder'))
    await window.button('Permissions: Ask first').waitFor()
    await focusComes(window.composer)
    expect(await window.button(/^Sign in|^Runs in/).count(), 'without a platform nothing of it shows').toBe(0)

    const lengths = await watchReply(window)
    await say(hands, window, 'What is here')
    await window.answered()
    expect(await lastRow(window)).toMatch(/^reply: project is a folder with 1 file.*ask me something$/)
    // A page change before the reply exists notes 0, so a reply that came in one piece would give
    // about two lengths, 0 and the full one.
    expect(await lengths.evaluate(({ size }) => size), 'the reply came bit by bit').toBeGreaterThan(3)
    await window.session('What is here').waitFor()
    expect(await window.title.textContent()).toBe('What is here')
    await focusComes(window.composer)

    await say(hands, window, 'run touch made')
    await window.approval.getByText('touch made').waitFor()
    // The request for approval is already on the screen, so a missing file shows that the command
    // really waits for the answer.
    expect(existsSync(join(place.folder, 'made')), 'nothing runs unasked').toBe(false)
    await hands.allow(window)
    await expect.poll(() => lastRow(window)).toContain('touch made is done')
    expect(existsSync(join(place.folder, 'made'))).toBe(true)
    await window.idle()
    await focusComes(window.composer)

    await say(hands, window, 'ask me something')
    await hands.answer(window, 'Find what is left to do', 2)
    // This line stands only in notes.txt, so the agent must have read the file after the answer
    // was given.
    await expect.poll(() => lastRow(window)).toContain('TODO: water the plants')
    await window.idle()
    await focusComes(window.composer)

    expect((await window.rows()).filter((row) => row.startsWith('person:'))).toEqual([
      'person: What is here',
      'person: run touch made',
      'person: ask me something',
    ])
    expect(await application.quit()).toBe(0)
  },
)
