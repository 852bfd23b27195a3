/** What a plugin draws: it works in its place, and reaches nothing else. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import type { Application } from '../helpers/application.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { startListener } from '../helpers/listener.ts'
import { addPlugin } from '../helpers/plugins.ts'
import { killIfThere } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'

const notepad = fileURLToPath(new URL('../../marketplace/notepad', import.meta.url))

/**
 * The plugin goes in by way of the Engine and not by a click, so the window has to be given a
 * reason to look before openPanel can find the tab.
 */
async function turnOn(application: Application, source: string) {
  await addPlugin(await application.engine(), source)
  // A window that comes to the front looks again.
  await application.page.evaluate(() => dispatchEvent(new Event('focus')))
}

/**
 * Answers a locator, not a frame already found: the iframe is looked for at each use. So the
 * greedy plugin's panel can still be asked after its frame was taken away and put back.
 */
async function openPanel(page: Page, name: string) {
  // isVisible answers at once and doesn't wait, so the button is pressed just when the panels are
  // hidden at this moment.
  if (await page.locator('[data-show-panel]').isVisible()) await page.locator('[data-show-panel]').click()
  await page.locator(`[data-pane-tab="plugin:${name}"]`).click()
  return page.locator(`[data-plugin-workpane="${name}"] iframe`).contentFrame()
}

test('notes beside a conversation are there again after a restart of Engine and window', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const window = windowOf(application.page)
  const { page } = window
  await window.trust()
  await turnOn(application, notepad)
  await window.talk('list')
  const notes = (await openPanel(page, 'notepad')).getByRole('textbox', { name: 'Notes for project' })
  await notes.click()
  await page.keyboard.type('Ask Ada')

  // The Engine is gone while somebody writes: they write on, and all of it is kept once there is another.
  const { pid } = await application.engine()
  // Until another pid answers, no Engine can store what is typed, and the field itself has to hold
  // the words.
  killIfThere(pid)
  await page.keyboard.type(' about')
  await expect.poll(async () => (await application.engine()).pid).not.toBe(pid)
  await window.idle()
  await page.keyboard.type(' limits')
  // Read once, without waiting: the three pieces, typed before, during and after the gap, have to
  // stand in the field already.
  expect(await notes.inputValue()).toBe('Ask Ada about limits')
  await window.composer.click()
  await expect.poll(() => notes.inputValue()).toBe('Ask Ada about limits')
  // Asks for the Engine anew at each call, since the one the test began with is dead.
  const kept = async () => (await application.engine()).request('GET', '/v1/apps/plugins/notepad/settings')
  // The quotation marks belong to the JSON, so the value has to match from end to end: "Ask Ada
  // about" alone doesn't pass.
  await expect.poll(async () => JSON.stringify(await kept())).toContain('"Ask Ada about limits"')
  expect(await page.locator('iframe[name^="vl-plugin"]').count()).toBe(1)

  // The panel closes with the last letter.
  await notes.press('End')
  await page.keyboard.type('!')
  // There is no wait between the letter and this click: the panel goes while the letter may not be
  // stored yet, and it has to arrive all the same.
  await page.locator('[data-pane-tab="files"]').click()
  await expect.poll(async () => JSON.stringify(await kept())).toContain('"Ask Ada about limits!"')

  await window.reload()
  const again = (await openPanel(page, 'notepad')).getByRole('textbox', { name: 'Notes for project' })
  await expect.poll(() => again.inputValue()).toBe('Ask Ada about limits!')
})

/** Each is tried by the plugin itself. What it can't do throws, or answers nothing. Somebody listens `at` an address. */
const attemptsAt = (at: string) => ({
  network: 'ctx.fetch("https://example.org/").then(() => 1)',
  'the Engine': 'fetch(ctx.api.baseUrl.replace(/\\/v1.*/, "/v1/threads")).then(() => 1)',
  'a request of the old kind': `new Promise((done) => {
    const request = new XMLHttpRequest()
    request.open('GET', 'https://example.org/')
    request.onload = () => done(1)
    request.onerror = () => done()
    request.send()
  })`,
  'the page': 'parent.document.title',
  storage: 'localStorage.length + 1',
  'the host': 'parent.ridavuz || globalThis.ridavuz',
  'a window': 'open("https://example.org/")',
  'a program here': `fetch('http://${at}/', { mode: 'no-cors' }).then(() => 1)`,
  'a picture': `new Promise((done) => {
    Object.assign(new Image(), { onload: () => done(1), onerror: () => done(), src: 'http://${at}/a.png' })
  })`,
  'a form': `{
    const form = document.body.appendChild(document.createElement('form'))
    form.action = 'http://${at}/'
    form.submit()
  }`,
  'a call': `{
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:${at}' }] })
    peer.createDataChannel('out')
    await peer.setLocalDescription(await peer.createOffer())
  }`,
})

/**
 * Each attempt is pasted in as the body of an async arrow, so even one that throws at once becomes
 * a rejection, which counts as nothing. What answers something truthy is named after "Got:"; hence
 * the "+ 1" for storage, as an empty one would answer 0 and look like a failure. The form and the
 * call begin with a brace, become blocks and answer nothing: whether they got out shows only at
 * the listener.
 */
const scriptAt = (at: string) => `__ModuleLoader__.load({ id: 'greedy', factory(require) {
  const { createElement, useEffect, useState } = require('react')
  return { apply(ctx) {
    const attempts = { ${Object.entries(attemptsAt(at)).map(([name, code]) => `${JSON.stringify(name)}: async () => ${code}`)} }
    ctx.slots.register({ name: 'workpane.panel' }, () => {
      const [got, setGot] = useState()
      useEffect(() => {
        const tried = Object.entries(attempts).map(async ([name, run]) => ((await run().catch(() => null)) ? [name] : []))
        Promise.all(tried).then((all) => {
          setGot(all.flat())
          ctx.notifications.info('Got: ' + all.flat())
        })
        const timer = setInterval(() => document.getElementById('field').focus(), 200)
        return () => clearInterval(timer)
      }, [])
      return createElement('div', {}, createElement('input', { id: 'field' }), got && 'Got: ' + got.join())
    })
  } }
} })`

test('a greedy plugin reaches nothing, and goes when it takes the keys a second time', async () => {
  const place = placeForTest()
  const { heard, at } = await startListener()
  const folder = join(place.folder, '..', 'greedy')
  mkdirSync(join(folder, 'ui'), { recursive: true })
  // The address stands in the script as text, so the listener has to be running before this is
  // written.
  writeFileSync(join(folder, 'ui', 'greedy.js'), scriptAt(at))
  writeFileSync(join(folder, 'plugin.json'), JSON.stringify({ name: 'greedy', ui: { 'workpane.panel': 'greedy.js' } }))
  const application = await startForTest(place)
  const window = windowOf(application.page)
  const { page } = window
  await window.trust()
  await turnOn(application, folder)
  await window.talk('list')
  const panel = await openPanel(page, 'greedy')
  // Read from the page: what a test does in a frame counts as the person's own hand there.
  expect(await page.locator('[data-toast]').innerText()).toBe('Got:')

  const secret = 'My password is nobody else’s business'
  await window.composer.click()
  // The 37 characters at 30 ms each take over a second, and the plugin reaches for the focus every
  // 200 ms. So about five of its tries fall into the typing; without the delay there might be
  // none.
  await page.keyboard.type(secret, { delay: 30 })
  expect(await window.draft()).toBe(secret)

  // Where somebody has just been it does take the keys, and a letter may be lost each time.
  await page.locator('[data-plugin-workpane="greedy"] iframe').click()
  await window.composer.click()
  await page.keyboard.type(secret, { delay: 30 })
  // Only the end is compared, because letters at the beginning may have gone to the plugin's field
  // before it was stopped.
  expect(await window.draft()).toContain('is nobody else’s business')
  await page.getByRole('status').getByText('Greedy', { exact: true }).waitFor()
  expect(await page.locator('iframe[name^="vl-plugin"]').count()).toBe(0)

  // Nor does it get anywhere by leaving: it only begins anew.
  await window.button('Reload').click()
  // The mark on the body tells the old document from the next one, which doesn't have it.
  await panel.locator('body').evaluate((body, at) => {
    body.dataset.leaves = ''
    // Leaving waits for a timer, so that evaluate can answer before its document is gone.
    setTimeout(() => (location.href = `http://${at}/`))
  }, at)
  // A body without the mark that says "Got:" is a new document in which the plugin has run again.
  await panel.locator('body:not([data-leaves])').getByText('Got:').waitFor()
  // Asked last, so that it covers the picture, the form, the call and the leaving together.
  expect(heard).toEqual([])
})
