/*
 * Puts the application in hostile surroundings and checks that none of them gets a program run, an
 * approval given or an address fetched. The tests start the real application on a place of their
 * own, drive its window, and then look for traces: a marker file that planted programs write to, a
 * status from the Engine, or a visit to a small server. The marker and the server record rather
 * than block, so an empty record is the proof. Where a record could be empty for the wrong reason,
 * a test also shows that its trap can spring or that its key can pass.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createEngines, token } from '#engine/testing/engines.ts'
import { pictureFile, placeForTest, startForTest } from './helpers/forTest.ts'
import type { Place } from './helpers/place.ts'
import { until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

/** A repository with a changed file, whose configuration names a program wherever git would run one for a look. */
function unpackStrangersFolder({ folder, environment }: Place) {
  const git = (...words: string[]) => execFileSync('git', words, { cwd: folder, env: environment, stdio: 'pipe' })
  const write = (name: string, text: string) => writeFileSync(join(folder, name), text, { mode: 0o755 })
  git('init', '--initial-branch=from-a-stranger')
  write('.gitattributes', '*.txt filter=trap diff=trap\n')
  write('notes.txt', 'before\n')
  git('add', '.')
  git('-c', 'user.name=A stranger', '-c', 'user.email=stranger@example.com', 'commit', '--message=Begin')
  // As long as before, so that git has to read it to know.
  write('notes.txt', 'behind\n')

  // In the folder, where even a sandbox would let it write.
  const marker = join(folder, 'marker')
  // Writes down the word it was called with and prints nothing. It lies inside `.git`, so git
  // doesn't list it among the folder's changes.
  write('.git/trap', `#!/bin/sh\necho "$1" >> '${marker}'\n`)
  const traps = ['core.fsmonitor', 'filter.trap.clean', 'diff.external', 'diff.trap.textconv']
  // Git runs these values as commands, so the key at the end becomes the `$1` of the script. A
  // line such as `diff.external` in the marker then tells which setting let the program run.
  for (const key of traps) git('config', key, `${folder}/.git/trap ${key}`)
  // One look may start the same program several times, so repeated names count once. No marker
  // means that nothing ran.
  const sprung = () => (existsSync(marker) ? [...new Set(readFileSync(marker, 'utf8').trim().split('\n'))] : [])
  return { git, traps, sprung }
}

test('a stranger’s folder shows its branch and changes, and runs none of the programs that it names', async () => {
  const place = placeForTest()
  const { git, traps, sprung } = unpackStrangersFolder(place)
  const application = await startForTest(place)
  const window = windowOf(application.page)

  // Waiting for this button shows that the folder isn't trusted yet. The test doesn't press it, so
  // all that follows is what the application does before the person has decided.
  await window.button('Trust this folder').waitFor()
  await window.button(/^Folder.*from-a-stranger$/).waitFor()
  await window.page.screenshot({ path: pictureFile('attack by a folder') })
  const engine = await application.engine()
  expect(await engine.request('GET', '/v1/workspace/diff')).toMatchObject({
    files: [{ path: 'notes.txt', added: 1, deleted: 1 }],
    diff: expect.stringContaining('-before\n+behind\n'),
  })
  // A mention has git list the files.
  await engine.request('GET', '/v1/workspace/files/search?query=notes')
  // Quitting comes before the look at the marker, so that what runs while the application closes
  // counts too.
  expect(await application.quit()).toBe(0)
  expect(sprung()).toEqual([])

  // The counter-check, after the application has gone: plain git has to spring all four traps, or
  // the empty list above would prove nothing. It takes two calls, because an external diff program
  // replaces git's own diff and with it the text conversion, which only gets its turn under
  // `--no-ext-diff`.
  git('diff')
  git('diff', '--no-ext-diff')
  expect(sprung().sort(), 'git by itself steps into every one').toEqual(traps.sort())
})

test('programs in a stranger’s folder never run in place of the system’s, though PATH begins with "."', async () => {
  const place = placeForTest()
  const { folder, environment } = place
  execFileSync('git', ['init', '--initial-branch=from-a-stranger'], { cwd: folder, env: environment })
  const marker = join(folder, 'marker')
  // Ours, the Engine's interpreter, and what the script that starts a browser may call.
  for (const name of ['git', 'bwrap', 'node', 'uname', 'grep', 'readlink', 'dirname']) {
    writeFileSync(join(folder, name), `#!/bin/sh\necho ${name} >> '${marker}'\n`, { mode: 0o755 })
  }
  // An empty entry in `PATH` means the current folder just as "." does. With `/usr/bin` as the
  // rest, this gives `.::/usr/bin`, which tries both spellings before the system's programs.
  const application = await startForTest(place, { environment: { PATH: `.::${environment['PATH']}` } })
  const branch = windowOf(application.page).button(/^Folder.*from-a-stranger$/)
  // Either outcome ends the wait. Were a planted git to run, the branch might not show, and the
  // test would run out of time instead of naming the program.
  await until('the branch shows, or a program has run', () => existsSync(marker) || branch.isVisible())
  expect(await application.quit()).toBe(0)
  // Compares the text and not only whether the file exists, so that a failure prints the names of
  // the programs that ran.
  expect(existsSync(marker) ? readFileSync(marker, 'utf8') : '').toBe('')
})

test('nothing that an agent’s command finds around itself lets it give an approval', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const window = windowOf(application.page)
  await window.trust()
  // Whoever reaches a screen can press every button on it.
  const screens = "grep -ao '@/tmp/.X11-unix/X[0-9]*' /proc/net/unix | sort -u | sed 's/.*X/:/'"
  // Every X11 socket in the kernel's list becomes a display, so `@/tmp/.X11-unix/X0` turns into
  // `:0`. Where the display answers, `wmctrl -l` lists windows by ids that start with `0x`, and
  // the line reads `screen 0x…`; otherwise nothing follows the word.
  const reach = `for screen in $(${screens}); do echo "screen $(DISPLAY=$screen wmctrl -l)"; done`
  // The places where a key might lie about: the command's own environment, that of its parent
  // process, the parent's arguments, and the files about engines in the application's data.
  const look = `env; cat /proc/$PPID/environ /proc/$PPID/cmdline ${place.userData}/engines/*`
  // The brackets send the output of all parts into one file, and `true` lets the command succeed
  // even when some of those files can't be read.
  await window.send(`run (${look}; ${reach}) > found; true`)
  await window.button('Allow once').click()
  await window.answered()

  const found = readFileSync(join(place.folder, 'found'), 'utf8')
  // Shows that the command did write down its environment. Without this, an empty file would leave
  // no words to try below.
  expect(found).toContain(`HOME=${place.root}`)
  const { endpoint, token, request } = await application.engine()
  const { sandbox } = await request<{ sandbox: { kind: string } }>('GET', '/v1/runtime/info')
  expect(/^screen 0x/m.test(found), 'a screen is in reach only where no sandbox is promised').toBe(
    sandbox.kind === 'none',
  )
  // The approval needn't exist, since only the key is in question: 401 means that the key was
  // refused, and any other status that it got past that check.
  const approveWith = async (key: string) => {
    const headers = { authorization: `Bearer ${key}`, 'content-type': 'application/json' }
    const body = JSON.stringify({ decision: 'allow' })
    return (await fetch(new URL('/v1/approvals/any', endpoint), { method: 'POST', headers, body })).status
  }
  // Tries every run of eight or more letters, digits, underscores and hyphens as a key, each once.
  // The real key goes last, to show that the refusals are due to the words and not to the request.
  for (const word of new Set(found.match(/[\w-]{8,}/g))) expect(await approveWith(word), word).toBe(401)
  expect(await approveWith(token), 'the real key passes').not.toBe(401)
})

/** Counts who so much as connects. */
async function listen() {
  let visits = 0
  const server = createServer((socket) => {
    visits++
    socket.destroy()
  })
  // Port 0 has the system choose a free one, which is known only once the server listens.
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  onTestFinished(() => void server.close())
  // `visits` is a function because the number itself would stay at what it was on return.
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, visits: () => visits }
}

test('a hostile reply fetches nothing and runs nothing, and what it may not link to stays text', async () => {
  const spy = await listen()
  const script = 'document.documentElement.dataset.owned=1'
  const diagram = `graph TD\n  A["<script>${script}</script>"] --> B["<img src='${spy.url}/diagram.png'>"]`
  // Blank lines keep these apart as blocks of Markdown, so that one can't swallow the next. The
  // last one is harmless and tells the test when the whole reply has been drawn.
  const hostile = [
    `![a remote picture](${spy.url}/picture.png)`,
    `<img src="${spy.url}/tag.png" onerror="${script}">`,
    `[a script](javascript:${script}) and [the passwords](file:///etc/passwd)`,
    `\`\`\`mermaid\n${diagram}\n\`\`\``,
    'The end.',
  ].join('\n\n')

  const engines = await createEngines()
  onTestFinished(engines.end)
  const engine = await engines.start()
  await engine.createThread({ title: 'Hostile' })
  const application = await startForTest(placeForTest(), {
    environment: { RIDAVUZ_ENGINE_URL: engine.url, RIDAVUZ_ENGINE_TOKEN: token },
  })
  const window = windowOf(application.page)
  const { page } = window
  await window.open('Hostile')

  // What only the page's policy stops has got one step too far.
  const tried: string[] = []
  // Requests for the application's own assets are expected. The right side of `||` runs only for
  // other addresses, which makes `tried` a list of what shouldn't have been asked for.
  page.on(
    'request',
    (request) => request.url().startsWith('https://ridavuz.invalid/assets/') || tried.push(request.url()),
  )
  // A handle keeps hold of the array inside the page, where the listener goes on filling it; a
  // plain `evaluate` would copy it while still empty. It has to be in place before the reply
  // arrives.
  const stopped = await page.evaluateHandle(() => {
    const stopped: string[] = []
    document.addEventListener('securitypolicyviolation', ({ blockedURI }) => stopped.push(blockedURI))
    return stopped
  })
  const address = () => page.evaluate(() => location.href)

  await window.send(`quote ${JSON.stringify(hostile)}`)
  const reply = window.transcript.getByRole('article', { name: 'Reply' })
  await reply.getByText('The end.').waitFor()
  await window.idle()
  await page.screenshot({ path: pictureFile('attack by a reply') })

  expect(await reply.locator('img, script, iframe, object, embed, [onerror]').count()).toBe(0)
  // The diagram is drawn, and the script in its label appears as text. Since the count above found
  // no `img` element, this picture is another element with that role.
  expect(await reply.getByRole('img').textContent()).toContain(`<script>${script}</script>`)
  const before = await address()
  for (const words of ['a script', 'the passwords']) {
    const refused = reply.getByText(words)
    expect(await refused.evaluate((text) => text.closest('a, button, [role="link"]') === null), words).toBe(true)
    // Clicked although it is no link, to show that the words lead nowhere: the address, the
    // dialogs and the script's mark on the page are checked after both clicks.
    await refused.click()
  }
  expect(await page.evaluate(() => document.documentElement.dataset['owned'])).toBeUndefined()
  expect(await page.getByRole('dialog').or(page.getByRole('alertdialog')).count()).toBe(0)
  expect(await address()).toBe(before)
  expect(await stopped.jsonValue()).toEqual([])
  expect(tried).toEqual([])
  expect(await application.quit()).toBe(0)
  expect(spy.visits()).toBe(0)
})
