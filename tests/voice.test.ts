/*
 * Drives dictation and voice calls through the application's own window, with a prepared
 * microphone and local servers in the place of the real services. In both tests a first message,
 * 'list', makes a conversation to which words, notices and calls can later return. The answers of
 * the speech program and the provider are held back until the window shows another composer, which
 * proves that words go to the draft they were spoken for. In between, the page itself asks for the
 * microphone and has to be refused before, during and after its legitimate use.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import { focusComes } from './helpers/hands.ts'
import { startKeyring } from './helpers/keyring.ts'
import { hearNotices } from './helpers/notices.ts'
import { filesWith } from './helpers/place.ts'
import { commandOf, until } from './helpers/processes.ts'
import { listen } from './helpers/ears.ts'
import { startTalker } from './helpers/talker.ts'
import { earsIn, microphoneThatHears, speechProvider } from './helpers/voice.ts'
import { windowOf } from './helpers/window.ts'
import { openAbout } from './stories/steps.ts'

const { poll } = expect

/** What becomes of a page that wants the microphone without a press of the person's. */
const records = (page: Page) =>
  page.evaluate(() => {
    // Other ways by which a page could get at the microphone. If one of them exists, the answer is
    // 'asks nobody', which fails the tests just as 'records' does.
    const others = ['getUserMedia', 'webkitGetUserMedia', 'SpeechRecognition', 'webkitSpeechRecognition']
    if (others.some((name) => name in navigator || name in globalThis)) return 'asks nobody'
    // Both outcomes become a plain word, since a refusal is the expected result and must not make
    // the evaluation throw.
    return navigator.mediaDevices.getUserMedia({ audio: true }).then(
      () => 'records',
      (error) => error.name as string,
    )
  })

test('speech reaches the draft that it was meant for, by a program and by a provider, and replies are read aloud', async () => {
  const place = placeForTest()
  const provider = await speechProvider()
  onTestFinished(provider.close)
  // Replaces the whole file at each call, so nothing of the former settings stays in force.
  const settings = (text: string) =>
    writeFileSync(join(place.root, '.ridavuz', 'config.toml'), `provider = "ridavuz"\n${text}`)
  settings('')
  const application = await startForTest(place, { environment: microphoneThatHears(place, 'list the files') })
  const { page } = application
  const window = windowOf(page)
  await window.trust()
  await window.talk('list')

  const dictate = window.button('Dictate')
  await dictate.click()
  // Without anything that can transcribe, the button leads to an explanation instead of a
  // recording.
  await page.getByRole('dialog').getByText('Dictation needs a provider').waitFor()
  await page.screenshot({ path: pictureFile('dictation without ears') })
  await page.keyboard.press('Escape')
  // Created only after the window has left the conversation, so that the words can't arrive while
  // its draft is still in front.
  const mayAnswer = join(place.root, 'may-answer')
  settings(`[voice]\nspeak = ["no-such-voice"]\n${earsIn(place, mayAnswer)}`)
  // The application reads the new settings while it runs; this attribute shows that they have
  // arrived.
  await page.locator('[data-asr-kind="program"]').waitFor()
  // The only voice in the settings is a program that doesn't exist, so reading aloud isn't
  // offered.
  expect(await window.button('Read aloud').count()).toBe(0)

  expect(await records(page)).toBe('NotAllowedError')
  await dictate.click()
  await window.button('Listening. Stop dictation').waitFor()
  await page.screenshot({ path: pictureFile('dictation') })
  // Asked again while the application itself is listening: its permission must not extend to
  // scripts in the page.
  expect(await records(page)).toBe('NotAllowedError')
  await page.getByText('Transcribing…').waitFor()
  // Leaves the conversation while the transcription is still under way.
  await page.keyboard.press('Control+N')
  await until('another composer', async () => (await window.rows()).length === 0)
  writeFileSync(mayAnswer, '')
  await window.open('list')
  // A busy computer may begin to listen in the middle of it.
  await until('the words', async () => /^[a-z ]*files$/.test(await window.draft()))

  // Without a hand at the mouse, and without an eye on the window.
  settings(`[providers.openai]\naddress = "${provider.address}"\nneeds_key = false\n`)
  // The settings above have dropped the program, so the provider is the only one left to hear.
  // Waiting for this attribute makes sure that the change has come through.
  await page.locator('[data-asr-kind="provider"]').focus()
  const said = await listen(page)
  await page.keyboard.press('Enter')
  await page.locator('button:focus[aria-label="Listening. Stop dictation"]').waitFor()
  await until('what goes on', async () => (await said()).includes('Transcribing…'))
  await page.keyboard.press('Control+N')
  await until('another composer', async () => (await window.rows()).length === 0)
  // Lets the held answer go, again after the draft has left the window.
  provider.answer()
  await window.open('list')
  // New words are added to the old ones: 'list the files list the files' fits, while a draft that
  // was overwritten has 'files' only once and doesn't.
  await until('more words', async () => /files [a-z ]*files$/.test(await window.draft()))

  await window.button('Read aloud').click()
  await window.button('Pause reading').waitFor()
  // The button returns by itself once the reading has ended.
  await window.button('Read aloud').waitFor()
  expect(provider.read).toEqual(['This folder is empty.'])

  await dictate.click()
  await window.button('Listening. Stop dictation').waitFor()
  const other = await application.openWindow(page)
  // A second window must not obtain the microphone while the first one holds it, neither by the
  // application's own function nor by the browser's.
  const borrowed = await other.evaluate('ridavuz.startVoice()')
  expect([borrowed, await records(other)]).toEqual([false, 'NotAllowedError'])
})

test('a call begins after a question, locks nothing, hands a task over, and leaves the key where it is sealed', async () => {
  const place = placeForTest()
  const talker = await startTalker()
  onTestFinished(talker.close)
  const application = await startForTest(place, {
    environment: {
      ...microphoneThatHears(place, 'list the files'),
      ...(await startKeyring(place)),
      RIDAVUZ_VOICE_URL: talker.url,
    },
  })
  const { page } = application
  const window = windowOf(page)
  await window.trust()
  await window.talk('list')

  // Nobody has said with whom to talk yet, so this leads to the settings.
  await window.button('Start a call').click()
  await page.getByRole('switch', { name: 'Voice' }).click()
  // A text that occurs nowhere else, so that any trace of it at the end can only be a leak.
  const key = 'sk-the-key-of-a-person'
  await page.getByLabel('Add a key for OpenAI').fill(key)
  await page.keyboard.press('Enter')
  await page.getByText('API key saved').waitFor()
  await page.screenshot({ path: pictureFile('settings of calls') })

  // From here on by keyboard alone.
  const said = await listen(page)
  // Presses the key at least once and then until a button with this text has the focus. If the
  // button can't be reached by keyboard, the wait fails.
  const goTo = (name: string, key = 'Tab') =>
    until(`"${name}" has the focus`, async () => {
      await page.keyboard.press(key)
      return (await page.locator('button:focus', { hasText: name }).count()) > 0
    })
  await page.locator('[role="dialog"] [data-vuzez-voice-open]').focus()
  await page.keyboard.press('Enter')
  const question = page.getByRole('dialog', { name: 'Voice' })
  await question.getByText('what you say goes to OpenAI').waitFor()
  // The settings have made room for it.
  await poll(() => page.getByRole('dialog').count()).toBe(1)
  await page.screenshot({ path: pictureFile('before a call') })
  // Declining must not contact anybody; the exact list of requests further down would show it.
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })

  // The new name has to turn up in the instructions for the greeting, which are checked below.
  await openAbout(page)
  await window.button('Edit name').last().press('Enter')
  await focusComes(page.getByRole('textbox', { name: 'Name' }))
  await page.keyboard.type('Moby')
  await page.keyboard.press('Enter')
  await page.getByRole('complementary', { name: 'About Moby' }).getByRole('button', { name: 'Voice' }).press('Enter')
  await question.waitFor()
  await goTo('Start a call')
  await page.keyboard.press('Enter')
  await page.locator('button:focus', { hasText: 'End call' }).waitFor()
  await until('the greeting', async () => (await said()).includes('Your vuzez is speaking'))
  await page.screenshot({ path: pictureFile('a call') })
  const { told, click, isLoud } = await hearNotices(application)
  await poll(isLoud).toBe(true)
  // Speaking into the greeting has to silence it at once. The truncate event then tells the other
  // side that the rest was never heard.
  talker.hearVoice()
  await until('it listens', async () => (await said()).includes('Listening'))
  await poll(isLoud).toBe(false)
  expect(talker.heard).toContain('conversation.item.truncate')
  expect(talker.greetings).toEqual([expect.stringMatching(/^You are Moby, /)])

  // Who goes where other work has ended talks on.
  await page.keyboard.press('Control+N')
  await until('another composer', async () => (await window.rows()).length === 0)
  const engine = await application.engine()
  // Spoken to past the window, which shows another composer, so the end of this work is told by a
  // notice.
  await engine.say((await engine.threads())[0]!.id, 'list')
  await poll(told).toMatchObject([{ text: 'list: Done' }])
  await click((await told())[0]!.id)
  await poll(() => window.title.allTextContents()).toEqual(['list'])
  // Counts what was heard so far, because only sound sent after the change of conversation proves
  // that the call goes on.
  const before = talker.heard.length
  await until('the microphone is heard', () => talker.heard.includes('input_audio_buffer.append', before))
  await window.talk('list')
  // The real key is used once, to obtain a token, and the call itself carries only that token. One
  // pair of requests means one call.
  expect(talker.asked).toEqual([
    `/openai/v1/realtime/client_secrets Bearer ${key}`,
    '/openai/v1/realtime?model=gpt-realtime-2.1 Bearer token-of-one-call',
  ])
  expect(await records(page)).toBe('NotAllowedError')

  talker.understand('run sleep 600')
  const call = page.getByRole('region', { name: 'Voice' })
  // What was understood first stands in a text field; it becomes a task only when the person says
  // so.
  await until('the words', async () => (await call.getByRole('textbox').inputValue()) === 'run sleep 600')
  // All keys of the window work on: this one leads from region to region.
  await goTo('End call', 'F6')
  await goTo('Run now')
  await page.keyboard.press('Enter')
  const task = page.getByRole('main').getByRole('region', { name: 'Tasks' })
  await task.getByText('Waiting to start').waitFor()
  await page.screenshot({ path: pictureFile('a task by voice waits') })
  await window.approval.waitFor()
  await task.getByText('Needs you').waitFor()
  await page.screenshot({ path: pictureFile('a task by voice') })
  await task.getByRole('button', { name: 'Stop' }).press('Enter')
  await task.getByText('Stopped').waitFor()

  await window.button('End call').press('Enter')
  await until('the end', async () => (await said()).includes('Call ended'))
  expect(await records(page)).toBe('NotAllowedError')
  await window.button('Continue in writing').press('Enter')
  await page.getByText('Voice calls').click()
  await page.getByText('Aye!').waitFor()
  // Cut short, it wasn't said.
  expect(await page.getByText('Ahoy!').count()).toBe(0)

  // The page, the output, the command lines and the files are searched while the application still
  // runs, since its processes are gone after quitting.
  expect(await page.content()).not.toContain(key)
  expect(application.output()).not.toContain(key)
  expect(place.processes().filter((pid) => commandOf(pid).includes(key))).toEqual([])
  expect(filesWith(place, key)).toEqual([])

  // The next start uses the same place, so this one has to end first.
  await application.quit()
  // This time without a microphone, and without a keyring.
  writeFileSync(
    join(place.root, '.ridavuz', 'config.toml'),
    `provider = "ridavuz"\n[voice]\n${earsIn(place, place.root)}`,
  )
  // Both sound systems lead nowhere, and the keyring's variables from the first start are left
  // out.
  const environment = { PULSE_SERVER: 'unix:/nowhere', ALSA_CONFIG_PATH: '/dev/null' }
  const next = windowOf((await startForTest(place, { environment })).page)
  await next.open('list')
  // The stopped task is still known after the restart.
  await next.page.getByRole('region', { name: 'Tasks' }).getByText('Stopped').waitFor()
  await next.button('Dictate').click()
  // Announced as well as shown.
  await next.page.getByText('There is no microphone.').first().waitFor()
  await next.button('Start a call').click()
  await next.page.getByRole('alert').getByText('safe place for keys').waitFor()
  await next.page.screenshot({ path: pictureFile('calls without a keyring') })
}, 240_000)
