/** The Vuzez acts out what the agent does, so that one sees it from any page. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { openAbout, say, sitDown } from './steps.ts'

/**
 * Each name is a form that the Vuzez can take, and each value is the script line that makes the
 * agent do the matching thing. Thinking has no line, because waiting for the model is enough. The
 * edit works only once, as it turns the "One" in notes.txt into "Two".
 */
const acts = {
  thinking: '',
  reading: 'call read_file {"path":"notes.txt"}',
  searching: 'call grep_files {"pattern":"One"}',
  editing: 'call edit_file {"path":"notes.txt","old_text":"One","new_text":"Two"}',
  testing: 'call exec_shell {"command":"node --test"}',
  working: 'call exec_shell {"command":"true"}',
  browsing: 'call browser_read {}',
  delegating: `call agent ${JSON.stringify({ action: 'start', name: 'Kites', agents: [{ name: 'red', brief: 'play\nkeep 300000' }] })}`,
  remembering: 'call remember {"fact":"Likes tea.","about":"person"}',
  replying: 'say One moment.\nkeep 300000',
}

test('the Vuzez shows whatever the agent does, that it asks, and that it failed', async () => {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  writeFileSync(join(place.folder, 'notes.txt'), 'One\n')
  const { application, window } = await sitDown(keyboard, place)
  const { page } = window
  await say(keyboard, window, 'Hello')
  await window.answered()
  // The work happens in the first conversation while a new, empty one is on view, so the forms are
  // seen from a page that does not belong to the work.
  await page.keyboard.press('Control+n')
  await page.locator('[data-hero]').waitFor()
  await openAbout(page)

  /** In the sidebar it stays itself and carries a badge; on its pages it turns into what it does. */
  const shows = async (form: string) => {
    await page.locator(`[data-vuzez-row] [data-vuzez-activity-glyph="${form}"]`).waitFor()
    // Inside this loop, place is a selector and hides the test's own place.
    for (const place of ['[data-hero]', '[data-vuzez-stage]']) {
      await page.locator(`${place} [data-creature-form="${form}"]`).waitFor()
    }
  }
  const engine = await application.engine()
  const [thread] = await engine.threads()
  // With full access no act stops to ask, which would show the asking form instead of its own. The
  // posture goes back to "ask" before needs_you is expected.
  await engine.request('PATCH', `/v1/threads/${thread!.id}`, { permission_posture: 'full_access' })
  async function expectForm(form: string, act: string) {
    // Then it waits for the model, for as long as we look.
    const turn = await engine.say(thread!.id, `play\n${act && `${act}\nthen\n`}silent`)
    await shows(form)
    // A silent turn does not finish by itself, so it is interrupted. The next one starts only
    // after the end of this very turn was reported, or its form could be mixed up with the old
    // one.
    await engine.request('POST', `/v1/threads/${thread!.id}/turns/${turn}/interrupt`)
    await engine.events(thread!.id, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
  }
  for (const [form, act] of Object.entries(acts)) await expectForm(form, act)
  await engine.request('PATCH', `/v1/threads/${thread!.id}`, { permission_posture: 'ask' })
  await expectForm('needs_you', 'call write_file {"path":"new.txt","content":"x"}')
  // The last two turns end by themselves, one by failing and one by finishing, so neither is
  // interrupted.
  await engine.say(thread!.id, 'play\nrefuse 400 0 1 broken')
  await shows('blocked')
  await engine.say(thread!.id, 'play\nsay All is well.')
  await shows('done')
  expect(await application.quit()).toBe(0)
})
