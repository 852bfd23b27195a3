/*
 * Plays one conversation in a first window and checks after each step that a second window, open
 * on the same conversation, shows the same. `look` gathers what a window shows, and `expectSame`
 * compares two such looks until they agree or the time is up. The steps build on each other: a
 * command is sent, allowed and stopped, then a question is asked and answered, and last the
 * conversation gets another name. Each step first waits for the acting window, so that the time
 * measures how far the other one lags behind.
 */
import { expect, test } from 'vitest'
import { bothHands } from '../helpers/hands.ts'
import { onThisMachine } from '#tests/helpers/processes.ts'
import { type MainWindow, placeOf, windowOf } from '../helpers/window.ts'
import { goTo, lastRow, openProject, say, sitDown } from './steps.ts'

/** All that a window says of the conversation. */
async function look(window: MainWindow) {
  const [rows, cards, title, listed, stop] = await Promise.all([
    window.rows(),
    window.approval.allTextContents(),
    window.title.allTextContents(),
    window.sidebar.getByRole('listitem').allTextContents(),
    window.button('Stop').count(),
  ])
  return { rows, cards, title, listed, canStop: stop > 0 }
}

test.each(bothHands)(
  'what one window does to a conversation, the other shows within a second, $name',
  async (hands) => {
    const { application, window: here } = await sitDown(hands)
    await say(hands, here, 'list')
    await here.answered()
    const there = windowOf(await application.openWindow(here.page))
    // Some of each shows: the browser draws nothing in a window that is wholly covered.
    await placeOf(here.page, { left: 0, top: 30, width: 1100, height: 860 })
    await placeOf(there.page, { left: 330, top: 30, width: 1100, height: 860 })
    await openProject(hands, application, there)
    await goTo(hands, there, 'list')
    await there.answered()
    await here.page.bringToFront()

    async function expectSame(step: string) {
      const end = Date.now() + onThisMachine(1000)
      for (;;) {
        // Decided before looking, so the last look begins after the time is up and a slow look
        // can't fail the step by itself. That last one goes through `expect`, which reports the
        // difference under the name of the step.
        const isLastLook = Date.now() > end
        const [mine, theirs] = await Promise.all([look(here), look(there)])
        if (isLastLook) return expect(theirs, step).toEqual(mine)
        if (JSON.stringify(mine) === JSON.stringify(theirs)) return
      }
    }
    await expectSame('opened')

    await say(hands, here, 'run sleep 600')
    await here.approval.waitFor()
    await expectSame('sent')

    await hands.allow(here)
    await here.transcript.getByRole('img', { name: 'Running' }).waitFor()
    await expectSame('allowed')

    await hands.stop(here)
    await here.idle()
    await expectSame('stopped')

    await say(hands, here, 'ask me something')
    await here.transcript.getByRole('heading', { name: 'What shall we do in project?' }).waitFor()
    await expectSame('asked')

    await hands.answer(here, 'Nothing yet', 3)
    await expect.poll(() => lastRow(here)).toContain('a good way to wake me.')
    await here.idle()
    await expectSame('answered')

    await hands.rename(here, 'list', 'A quiet day')
    await expect.poll(() => here.title.textContent()).toBe('A quiet day')
    await expectSame('renamed')
    expect(await application.quit()).toBe(0)
  },
)
